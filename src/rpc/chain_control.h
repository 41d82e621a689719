// Moving the active chain by hand. Failures throw an error object.
#pragma once

class CBlockIndex;
class ChainstateManager;
class uint256;

// Both are called without cs_main and return once the best remaining chain is active.

// Bars the block and all that follow it.
void InvalidateBlockByHash(ChainstateManager& chainman, const uint256& hash);
// Lets the block, its ancestors and all that follow it take part again.
void ReconsiderBlockByHash(ChainstateManager& chainman, const uint256& hash);
// Takes back the first one for a block of the chain that ended with the tip. What was barred otherwise stays
// so.
void TakeBackInvalidation(ChainstateManager& chainman, const uint256& hash, const CBlockIndex& tip);
