/*
 * Shows the page of an empty tab: a tile for each kind of tab that can be started from this chat,
 * then the lists of recent items that kinds supply. Both come from the registered kinds, so a new
 * kind needs no change here. A click on a tile runs that kind's start action.
 */
import { useState } from 'react';
import { endTypingAhead, typeAhead } from '../../kit/controls/index.ts';
import { useSession } from '../chat/index.ts';
import { attempt } from '../composer/index.ts';
import { type PaneTabProps, usePaneKinds } from '../pane-tabs/index.ts';

/** Offers every kind of tab, and what can be opened again. */
export function NewTabPage({ chatKey }: PaneTabProps) {
  const kinds = Object.values(usePaneKinds((state) => state.kinds));
  // What a conversation is offered changes with its first save.
  useSession(chatKey, (session) => session.created);
  const [busy, setBusy] = useState(false);
  // A kind without a start gets no tile, and one without a condition is offered in every chat.
  const tiles = kinds
    .flatMap(({ kind, icon, writes, start }) =>
      start && (start.when?.(chatKey) ?? true) ? { kind, icon, writes, ...start } : [],
    )
    .sort((a, b) => a.order - b.order);
  const start = async ({ run, writes }: (typeof tiles)[number]) => {
    typeAhead(writes);
    // Disables all tiles until the attempt settles, so a second click cannot start another tab
    // meanwhile.
    setBusy(true);
    // A falsy result means that no tab took over, so the typing-ahead begun above is ended here.
    if (!(await attempt(() => run(chatKey)))) endTypingAhead();
    setBusy(false);
  };
  return (
    <div className="pane-scroll new-tab">
      <div className="new-tab-tiles">
        {tiles.map((tile) => (
          <button key={tile.kind} type="button" disabled={busy} onClick={() => void start(tile)}>
            <tile.icon size={18} aria-hidden />
            <strong>{tile.label()}</strong>
            <small>{tile.note()}</small>
          </button>
        ))}
      </div>
      {kinds.map(({ kind, recent: Recent }) => Recent && <Recent key={kind} chatKey={chatKey} />)}
    </div>
  );
}
