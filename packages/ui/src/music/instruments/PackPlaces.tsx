/*
 * Lists installed packs with the place each lies on, and lets the user move, check or recover
 * them. Packs come from the locations passed in, while names, running moves and check results are
 * read from three stores by pack id. Moves that were interrupted have a section of their own,
 * where one pair of buttons continues or aborts them.
 */
import { tx } from '@lumivane/core/i18n';
import type { UsedLocation } from '@lumivane/core/music';
import { useState } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { PopupMenu, Row, Section } from '../../kit/controls/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { cancelMigration, changeStorage, finishMoves, migratePack, useLibraryStorage } from './storage.ts';
import { Verified } from './Verified.tsx';
import { useVerifying, verifyAll } from './verify.ts';

interface PackPlaceProps {
  id: string;
  /**
   * Size of the pack, also used to rule out targets with too little free space.
   */
  bytes: number;
  at: UsedLocation;
  /**
   * Possible targets: available places other than the one the pack is on. An empty list disables
   * the move button and explains why in its tooltip.
   */
  others: readonly UsedLocation[];
}

function PackPlace({ id, bytes, at, others }: PackPlaceProps) {
  const name = useInstrumentBrowser(({ packs }) => packs[id]?.name ?? id);
  // Undefined when no move is known. While one runs, progress and cancel replace the move button:
  // 30 of 120 gives 25%. A total of 0 is divided as 1, so the first moment shows a number and not
  // NaN.
  const move = useLibraryStorage(({ migrating }) => migrating[id]);
  // True as soon as the verifying store has an entry for this pack, so packs that were not checked
  // show no result.
  const isChecked = useVerifying((state) => state[id] !== undefined);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // A stopped move may leave an error behind. It goes into the note while the move button comes
  // back, so the user can read the reason and try again.
  const failure = move?.error && libraryErrorText(move.error);
  const facts = [sizeText(bytes), at.path, failure && `${tx('上次移动被打断')}${tx('：')}${failure}`];
  return (
    <Row label={name} note={facts.filter(Boolean).join(' · ')}>
      {isChecked && (
        <span className="mu-lib-value">
          <Verified pack={id} />
        </span>
      )}
      {move && !move.stopped ? (
        <>
          <span role="status">
            {tx('正在移动 {n}%', { n: Math.round((100 * move.done) / Math.max(1, move.total)) })}
          </span>
          <button type="button" className="btn s" onClick={() => void cancelMigration(id)}>
            {tx('取消移动')}
          </button>
        </>
      ) : (
        <button
          type="button"
          className="btn s"
          aria-haspopup="menu"
          disabled={others.length === 0}
          title={others.length === 0 ? tx('先添加另一个位置') : undefined}
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            // Opens just below the button. The choice of place happens in the menu, so this click
            // alone moves nothing.
            setMenu({ x: left, y: bottom + 2 });
          }}
        >
          {tx('移到其他位置')}
        </button>
      )}
      {menu && (
        <PopupMenu
          {...menu}
          label={name}
          onClose={() => setMenu(null)}
          items={others.map(({ id: to, path, freeBytes }) => ({
            id: to,
            label: freeBytes === null ? path : `${path} · ${tx('剩余 {n}', { n: sizeText(freeBytes) })}`,
            disabled: freeBytes !== null && freeBytes < bytes,
            // Reached for targets with enough room or with unknown free space. The test is strict:
            // a pack of 400 bytes may go to a disk with exactly 400 free.
            run: () => void migratePack(id, to),
          }))}
        />
      )}
    </Row>
  );
}

/** Packs that stand between two disks: the move goes on, or the old files count again. */
export function UnfinishedMoves({ locations }: { locations: readonly UsedLocation[] }) {
  // Moves listed here are handled together: neither button names a pack, so aborting or retrying
  // is not limited to one row.
  const unfinished = useLibraryStorage((state) => state.unfinished);
  // Gives names for the rows; a pack that is not in the browser store is shown by its id.
  const packs = useInstrumentBrowser((state) => state.packs);
  if (unfinished.length === 0) return null;
  return (
    <Section title={tx('没移完的乐器包')}>
      {unfinished.map(({ pack, to }) => (
        <Row key={pack} label={packs[pack]?.name ?? pack} note={locations.find(({ id }) => id === to)?.path} />
      ))}
      <Row label={tx('上次移动被打断')}>
        <button type="button" className="btn s" onClick={() => void changeStorage('abortMigration')}>
          {tx('取消移动')}
        </button>
        <button type="button" className="btn s" onClick={() => void finishMoves()}>
          {tx('重试')}
        </button>
      </Row>
    </Section>
  );
}

/** Every installed pack, with the disk that it lies on. */
export function PackPlaces({ locations }: { locations: readonly UsedLocation[] }) {
  const [isChecking, setChecking] = useState(false);
  // Each pack gets a reference to its location, so one flat list can be drawn while every row
  // still knows its place. Two locations with 2 and 3 packs give five rows.
  const packs = locations.flatMap((at) => at.packs.map((pack) => ({ ...pack, at })));
  if (packs.length === 0) return null;
  // Checks the packs listed at the moment of the click. The button stays disabled until verifyAll
  // is done, which keeps a second run from starting on top of the first.
  const checkAll = async () => {
    setChecking(true);
    await verifyAll(packs.map(({ id }) => id));
    setChecking(false);
  };
  return (
    <Section title={tx('已装的乐器包')} note={tx('移动以后，工程照样找得到它们。')}>
      {packs.map(({ id, bytes, at }) => (
        <PackPlace
          key={id}
          id={id}
          bytes={bytes}
          at={at}
          others={locations.filter((place) => place.id !== at.id && place.available)}
        />
      ))}
      <Row label={tx('文件都完好吗？')}>
        <button type="button" className="btn s" disabled={isChecking} onClick={() => void checkAll()}>
          {tx('检查全部')}
        </button>
      </Row>
    </Section>
  );
}
