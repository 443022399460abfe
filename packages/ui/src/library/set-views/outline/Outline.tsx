import { mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { Plus } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef } from 'react';
import { useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { addTopicCard } from '../../cards/index.ts';
import { type Line, outlineLines } from './lines.ts';
import { OutlineLine } from './OutlineLine.tsx';

/** An open set as text: the cards of its maps one after another, to be read through and written on. */
export default function Outline() {
  const vault = useAppStore((app) => app.vault);
  const set = useAppStore((app) => app.set);
  const rev = useAppStore((app) => app.rev);
  const reveal = useAppStore((app) => app.reveal);
  const mayWrite = useMayDo('operate');
  const box = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the library changes in place and counts it in `rev`
  const lines = useMemo(() => (vault && set !== null ? outlineLines(vault, set) : []), [vault, set, rev]);
  const latest = useRef(lines);
  latest.current = lines;
  const neighbour = useCallback((line: Line, way: 1 | -1): Line | undefined => {
    const all = latest.current;
    const at = all.findIndex(({ map, node }) => map === line.map && node.node === line.node.node);
    for (let next = at + way; all[next]; next += way) if (all[next].card.title || isEmpty(all[next])) return all[next];
    return undefined;
  }, []);

  // What is selected when the outline opens, or asked for later, comes into sight.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a repeated request counts too
  useEffect(() => {
    const wanted = reveal?.node ?? useAppStore.getState().node;
    if (wanted === null) return;
    box.current?.querySelector(`[data-node="${CSS.escape(wanted)}"]`)?.scrollIntoView({ block: 'center' });
  }, [reveal?.nonce]);

  const addLast = () => {
    const [map] = vault && set !== null ? vault.mapsOf(set) : [];
    if (map) addTopicCard(mapKey(map), () => ({ parent: map.root.node }));
  };
  return (
    <div className="outline" ref={box}>
      <div className="outline-page">
        {lines.map((line) => (
          <OutlineLine key={`${line.map} ${line.node.node}`} line={line} neighbour={neighbour} />
        ))}
        {lines.length <= 1 && (
          <p className="outline-hint">{tx('从原文里摘出来的句子和你写的卡片，会在这里排成一篇笔记。')}</p>
        )}
        {mayWrite && (
          <button type="button" className="btn s outline-add" onClick={addLast}>
            <Plus size={15} aria-hidden />
            {tx('写一张新卡片')}
          </button>
        )}
      </div>
    </div>
  );
}

const isEmpty = ({ card }: Line): boolean => !card.excerpt && !card.image && !card.parts?.length && !card.note.trim();
