#pragma once

#include "framework/old_launch.h"
