# Installs what building and testing need and isn't there yet, on Debian 12 or 13. Sourced by the
# scripts of the project; extra package names may be given.
install_packages() {
  local missing=() package
  for package in g++ cmake ninja-build ccache flatbuffers-compiler libflatbuffers-dev \
    nlohmann-json3-dev opencl-c-headers opencl-clhpp-headers libmbedtls-dev libgtest-dev \
    libgmock-dev "$@"; do
    dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
  done
  [ ${#missing[@]} -eq 0 ] && return
  echo "Installing ${missing[*]} ..." >&2
  local sudo=()
  [ "$(id -u)" -eq 0 ] || sudo=(sudo)  # which drops the environment
  "${sudo[@]}" apt-get update -qq
  "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
}
