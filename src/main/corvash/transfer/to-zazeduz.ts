// The road to Revazez: the data of a new conversation, which the window writes. Nothing is kept here.
import type { TransferResult } from '@lumivane/core/channels';
import { cardBase, countsOf, type Run, screen } from './card.ts';
import { degrade, reportForText } from './degrade/index.ts';
import { ZAZEDUZ } from './targets.ts';
import { zazeduzChat } from './zazeduz/index.ts';

/**
 * The screening and the degrading both start from the items as they were read, and the chat and
 * its counts come from the degraded ones.
 */
export async function toZazeduzChat(run: Run): Promise<TransferResult> {
  const hits = await screen(run, run.source.read.items, 'handoff');
  const { items, report } = degrade(run.source.read.items);
  // With the snapshot's time as `now`, the transcript's timestamps end before the moment at which
  // the source was read.
  const chat = zazeduzChat(items, run.snapshotAt);
  const base = cardBase(run, { hits, report: reportForText({ items, report }) });
  return {
    ...{ ok: true, mode: 'zazeduz', chat },
    card: {
      ...{ ...base, mode: 'zazeduz', to: { shell: ZAZEDUZ, name: 'Revazez', versionTested: true } },
      ...{ counts: countsOf(items, chat.turns), notes: base.notes.toSpliced(1, 0, 'noCheckpoints') },
    },
  };
}
