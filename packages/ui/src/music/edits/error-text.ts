/*
 * Turns a refusal's code into a sentence for the user, or falls back to the message it came with.
 */
import { tx } from '@lumivane/core/i18n';
import { REFUSALS } from '@lumivane/core/music';
import { EDIT_CONFLICT, type EditRejection } from './commit-queue.ts';

const overtaken = () => tx('AI 刚改了这里');

/**
 * The values are functions so that `tx` runs when a refusal is shown, not when the module loads.
 */
const TEXTS: Record<string, () => string> = {
  [REFUSALS.barOverlap]: () => tx('这条轨一次只能发一个音'),
  [REFUSALS.outOfRange]: () => tx('超出片段范围'),
  [REFUSALS.noteGone]: () => tx('音符已经不在了'),
  [REFUSALS.derivedNote]: () => tx('先把这个片段实体化'),
  [REFUSALS.versionConflict]: overtaken,
  [EDIT_CONFLICT]: overtaken,
};

/** What a refused edit tells the user. */
export const editErrorText = ({ code, message }: EditRejection): string =>
  TEXTS[code]?.() ?? message.replace(/^Error invoking remote method '[^']*': (?:Error: )?/, '');
