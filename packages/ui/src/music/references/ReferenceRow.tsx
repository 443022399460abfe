/*
 * Shows one reference with its name, its measured facts and, when selected, its editable regions.
 * The row holds no copy of the data: each commit goes through editReference with a function that
 * builds the next version of the reference, where null stands for removal. Selection is the refSel
 * field of the deliver view store, so other parts of the page follow it. Facts come from refInfo
 * in the same store and may be absent at first.
 */
import { tx } from '@lumivane/core/i18n';
import type { Reference, ReferenceRegion } from '@lumivane/core/music';
import { Plus, Trash2, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { useDeliverView } from '../state/index.ts';
import { CommitNumberField, CommitTextField } from './commit-fields.tsx';
import { editReference, MOST_REGIONS, newReferenceRegion, roundSeconds } from './references.ts';

/** Until the engine has told how long a reference is. */
const LONGEST = 36_000;

interface RegionProps {
  reference: Reference;
  region: ReferenceRegion;
  /**
   * Seconds; while the real length is unknown this is the LONGEST fallback.
   */
  duration: number;
  bars: number;
  edit: boolean;
}

/**
 * Each end of a range limits the other. A region of 10–20 s offers a start of up to 19.9 and an
 * end from 10.1, which leaves at least 0.1 s between them; the bars may be equal, which makes a
 * range of one bar.
 */
function RegionFields({ reference, region, duration, bars, edit }: RegionProps) {
  // Merges some fields into this region, or removes it when given null. The new list is built from
  // the reference handed to the callback, not from the one last rendered, and the other regions
  // pass through as they are.
  const change = (next: Partial<ReferenceRegion> | null) =>
    editReference(reference.id, tx('参考曲段落'), (one) => ({
      ...one,
      regions: one.regions?.flatMap((each) => {
        if (each.id !== region.id) return each;
        // Under flatMap an empty array drops the entry, while a plain object is kept as one
        // element.
        return next === null ? [] : { ...each, ...next };
      }),
    }));
  // A region without bars of its own is shown as the whole song. Nothing is stored until one end
  // is committed, and then both are: in a song of 64 bars, a start of 9 saves 9–64.
  const mixBars = region.mixBars ?? { startBar: 1, endBar: bars };
  const field = { disabled: !edit };
  return (
    <li className="mu-ref-region">
      <CommitTextField value={region.name} label={tx('段落名')} onCommit={(name) => change({ name })} {...field} />
      <span>{tx('参考曲里')}</span>
      <CommitNumberField
        value={region.startSec}
        min={0}
        max={region.endSec - 0.1}
        label={tx('起点（秒）')}
        onCommit={(startSec) => change({ startSec: roundSeconds(startSec) })}
        {...field}
      />
      <CommitNumberField
        value={region.endSec}
        min={region.startSec + 0.1}
        max={duration}
        label={tx('终点（秒）')}
        onCommit={(endSec) => change({ endSec: roundSeconds(endSec) })}
        {...field}
      />
      <span>{tx('工程里')}</span>
      <CommitNumberField
        value={mixBars.startBar}
        min={1}
        max={mixBars.endBar}
        label={tx('起始小节')}
        onCommit={(bar) => change({ mixBars: { ...mixBars, startBar: Math.round(bar) } })}
        {...field}
      />
      <CommitNumberField
        value={mixBars.endBar}
        min={mixBars.startBar}
        max={bars}
        label={tx('结束小节')}
        onCommit={(bar) => change({ mixBars: { ...mixBars, endBar: Math.round(bar) } })}
        {...field}
      />
      <IconButton label={tx('删除段落')} disabled={!edit} onClick={() => void change(null)}>
        <X size={13} aria-hidden />
      </IconButton>
    </li>
  );
}

interface ReferenceRowProps {
  reference: Reference;
  on: boolean;
  bars: number;
  edit: boolean;
}

/** One reference; the selected one shows its regions. */
export function ReferenceRow({ reference, on, bars, edit }: ReferenceRowProps) {
  // The regions fall back to an empty list, so a reference that has none still shows the button
  // for adding one.
  const { id, name, regions = [], path } = reference;
  const facts = useDeliverView((view) => view.refInfo[id]);
  // The fallback keeps the end field usable before the facts arrive; the bound tightens on the
  // render after they do.
  const duration = facts?.durationSec ?? LONGEST;
  // Worked out on each render, since the button below needs to know beforehand whether there is a
  // region to add. Without one it is disabled, as it is at MOST_REGIONS.
  const region = newReferenceRegion(reference, duration);
  const select = () => useDeliverView.setState({ refSel: id });
  // Facts that are unknown leave false or undefined here and are filtered out before joining, so
  // no stray separators appear. The checks against undefined let a loudness of 0 through.
  const told = [
    facts?.durationSec !== undefined && tx('{n} 秒', { n: Math.round(facts.durationSec) }),
    facts?.loudness !== undefined && `${facts.loudness} LUFS`,
    facts?.missing && tx('文件不见了'),
  ];
  return (
    <li className={on ? 'mu-ref-row on' : 'mu-ref-row'} data-ref={id}>
      <div className="mu-ref-name">
        <input type="radio" name="mu-reference" checked={on} aria-label={name || id} onChange={select} />
        <CommitTextField
          value={name}
          label={tx('名称')}
          disabled={!edit}
          onCommit={(next) => editReference(id, tx('改参考曲名称'), (one) => ({ ...one, name: next }))}
        />
        <small title={path}>{told.filter(Boolean).join(' · ')}</small>
        <IconButton
          label={tx('移除参考曲')}
          disabled={!edit}
          onClick={() => void editReference(id, tx('移除参考曲'), () => null)}
        >
          <Trash2 size={14} aria-hidden />
        </IconButton>
      </div>
      {on && (
        <ul className="mu-ref-regions" aria-label={tx('参考曲段落')}>
          {regions.map((each) => (
            <RegionFields
              key={each.id}
              reference={reference}
              region={each}
              duration={duration}
              bars={bars}
              edit={edit}
            />
          ))}
          <li>
            <button
              type="button"
              className="btn s sm"
              disabled={!edit || !region || regions.length >= MOST_REGIONS}
              onClick={() =>
                region &&
                void editReference(id, tx('加参考曲段落'), (one) => ({
                  ...one,
                  regions: [...(one.regions ?? []), region],
                }))
              }
            >
              <Plus size={13} aria-hidden />
              {tx('加段落')}
            </button>
          </li>
        </ul>
      )}
    </li>
  );
}
