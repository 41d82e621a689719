// Apart from common/handler.h, since boost's signals cost every file that sees them more than a second.
#pragma once

#include "common/handler.h"

#include <boost/signals2/connection.hpp>

#include <memory>

namespace common {

std::unique_ptr<interfaces::Handler> NewSignalHandler(boost::signals2::connection connection);

} // namespace common
