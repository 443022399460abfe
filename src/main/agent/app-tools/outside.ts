import { homedir } from 'node:os';
import { extNeedsAsk } from '@lumivane/ai/guard';
import type { ExtMode } from '@lumivane/core/channels';
import { disk, permRules } from '../../guard/index.ts';

/** Whether an outside agent's change needs a card, by the user's rules as they are now. Throws where they forbid it. */
export const needsAsk = (mode: ExtMode, tool: string, input: Record<string, unknown>, confirm?: boolean): boolean =>
  extNeedsAsk(
    mode,
    { rules: permRules(), home: homedir(), windows: process.platform === 'win32', disk, call: { tool, input } },
    confirm,
  );
