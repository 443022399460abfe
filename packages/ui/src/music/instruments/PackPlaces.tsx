import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { PopupMenu, Row, Section } from '../../kit/controls/index.ts';
import { showLibraryError } from './library.ts';
import { callLibrary, libraryPort } from './port.ts';
import type { LibraryLocation } from './protocol.ts';

export type UsedLocation = LibraryLocation & { packsBytes: number; packs: { id: string; bytes: number }[] };

interface PackPlaceProps {
  id: string;
  bytes: number;
  at: UsedLocation;
  others: readonly UsedLocation[];
  moved: () => void;
}

function PackPlace({ id, bytes, at, others, moved }: PackPlaceProps) {
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const [share, setShare] = useState<number | null>(null);
  useEffect(
    () =>
      libraryPort().subscribe((event) => {
        if (event.event !== 'migrateProgress' || event.pack !== id) return;
        setShare(event.done ? null : event.bytesDone / Math.max(1, event.bytesTotal));
      }),
    [id],
  );
  const move = async (to: string) => {
    setShare(0);
    const answer = await callLibrary('migrate', { pack: id, to });
    setShare(null);
    if (!answer.ok && !/^cancell?ed$/.test(answer.error.code)) showLibraryError(answer.error);
    moved();
  };
  return (
    <Row label={id} note={`${sizeText(bytes)} · ${at.path}`}>
      {share === null ? (
        <button
          type="button"
          className="btn s"
          aria-haspopup="menu"
          disabled={others.length === 0}
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            setMenu({ x: left, y: bottom + 2 });
          }}
        >
          {tx('移到其他位置')}
        </button>
      ) : (
        <>
          <span role="status">{tx('正在移动 {n}%', { n: Math.round(share * 100) })}</span>
          <button type="button" className="btn s" onClick={() => void callLibrary('cancelMigration', { pack: id })}>
            {tx('取消移动')}
          </button>
        </>
      )}
      {menu && (
        <PopupMenu
          {...menu}
          label={id}
          onClose={() => setMenu(null)}
          items={others.map(({ id: to, path, freeBytes }) => ({
            id: to,
            label: freeBytes === null ? path : `${path} · ${tx('剩余 {n}', { n: sizeText(freeBytes) })}`,
            disabled: freeBytes !== null && freeBytes < bytes,
            run: () => void move(to),
          }))}
        />
      )}
    </Row>
  );
}

/** Every installed pack, with the disk that it lies on. */
export function PackPlaces({ locations, moved }: { locations: readonly UsedLocation[]; moved: () => void }) {
  const packs = locations.flatMap((at) => at.packs.map((pack) => ({ ...pack, at })));
  if (packs.length === 0) return null;
  return (
    <Section title={tx('已装的乐器包')} note={tx('移动以后，工程照样找得到它们。')}>
      {packs.map(({ id, bytes, at }) => (
        <PackPlace
          key={id}
          id={id}
          bytes={bytes}
          at={at}
          others={locations.filter((place) => place.id !== at.id && place.available)}
          moved={moved}
        />
      ))}
    </Section>
  );
}
