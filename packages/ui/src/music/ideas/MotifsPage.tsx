/*
 * Lists the song's motifs and edits the transform chain of the selected one. Selection and
 * audition live in the shared useMotifPanel store, while the motifs themselves come from the
 * project mirror. A row can be dragged to the lanes or double-clicked to place it at the playhead.
 * Each change to a chain goes through setChain as a whole new array. Without the right to edit,
 * rows can still be selected and heard.
 */
import './ideas.css';
import { tx } from '@lumivane/core/i18n';
import { barAt, buildBarMap, DEFAULT_PPQ, type MotifRow as Motif, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Play, Plus, Square, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { IconButton, PopupMenu } from '../../kit/controls/index.ts';
import { useRow, useTable } from '../mirror/index.ts';
import { dragToLanes } from '../panels/index.ts';
import { canEditProject } from '../session/index.ts';
import { openMusicDialog, useArrangeView } from '../state/index.ts';
import {
  auditionMotif,
  deleteMotif,
  MOTIF_ROLES,
  placeMotifOnNewTrack,
  placeMotifOnTrack,
  setChain,
  stopAudition,
  useMotifPanel,
} from './motifs.ts';
import { newTransforms, TRANSFORMS, TransformChip } from './TransformChip.tsx';

interface MotifRowProps {
  project: ProjectClient;
  m: Motif;
  ppq: number;
  on: boolean;
  playing: boolean;
  /**
   * Gates dragging, placing by double click and the delete button.
   */
  edit: boolean;
  /** Links of its chain. */
  n: number;
}

function MotifRow({ project, m, ppq, on, playing, edit, n }: MotifRowProps) {
  // An id without a track row counts as not taking notes, the same as an audio track.
  const takesNotes = (id: string) => {
    const kind = project.mirror.getRow('tracks', id)?.kind;
    return kind !== undefined && kind !== 'audio';
  };
  // Places the motif at the bar of the playhead, on the selected track if that takes notes and
  // otherwise on a new one. Playhead and selection are read at the moment of the double click, so
  // the row need not render again when they move.
  const place = () => {
    const row = project.mirror.getRow('project', PROJECT_ROW);
    // Without the project row there is no timeline to turn the playhead's tick into a bar.
    if (!row) return;
    const { bar } = barAt(buildBarMap(row.timelineMap, row.metadata.ppq), project.playhead.read().tick);
    const { selTrack } = useArrangeView.getState();
    if (selTrack !== null && takesNotes(selTrack)) void placeMotifOnTrack(m.id, { trackId: selTrack, startBar: bar });
    else void placeMotifOnNewTrack(m.id, bar);
  };
  // A role that MOTIF_ROLES does not know is shown as written; an empty one stays falsy and is
  // left out of the facts.
  const role = m.role && (MOTIF_ROLES[m.role]?.() ?? m.role);
  // Rounded to two decimals: 1700 ticks at 480 per beat are 3.5416…, shown as 3.54.
  const beats = Math.round((m.lengthTicks / ppq) * 100) / 100;
  const facts = [...(role ? [role] : []), tx('{n} 拍', { n: beats }), tx('{n} 个音', { n: m.events.length })];
  return (
    <li
      className={on ? 'mu-mo-row on' : 'mu-mo-row'}
      data-motif={m.id}
      onPointerDown={(event) => {
        // Selecting comes before the edit check, so it works in a project that can't be edited
        // too.
        useMotifPanel.setState({ sel: m.id });
        if (!edit) return;
        dragToLanes(event.nativeEvent, {
          name: m.id,
          // Null turns down a track that can't hold notes; other targets, a new track among them,
          // pass through unchanged.
          landing: (target) => (target?.kind === 'track' && !takesNotes(target.trackId) ? null : target),
          drop: (target, startBar) =>
            void (target.kind === 'new'
              ? placeMotifOnNewTrack(m.id, startBar)
              : placeMotifOnTrack(m.id, { trackId: target.trackId, startBar })),
        });
      }}
      onDoubleClick={edit ? place : undefined}
    >
      <IconButton
        label={playing ? tx('停止') : tx('试听')}
        onPointerDown={(event) => event.stopPropagation()}
        onDoubleClick={(event) => event.stopPropagation()}
        onClick={({ detail }) => {
          // The detail of a click is its place in a run of clicks, so the second half of a double
          // click is ignored. A click from the keyboard has 0 and passes.
          if (detail > 1) return;
          // The button stops the pointer press from reaching the row, which would have selected
          // the motif, so that is done here.
          useMotifPanel.setState({ sel: m.id });
          auditionMotif(m);
        }}
      >
        {playing ? <Square size={12} aria-hidden /> : <Play size={13} aria-hidden />}
      </IconButton>
      <button type="button" className="mu-mo-name" aria-pressed={on}>
        {m.id}
        <small>
          {facts.join(' · ')}
          {n > 0 && ` +${n}`}
        </small>
      </button>
      {edit && (
        <IconButton
          label={tx('删除动机')}
          onPointerDown={(event) => event.stopPropagation()}
          onDoubleClick={(event) => event.stopPropagation()}
          onClick={() => void deleteMotif(m.id)}
        >
          <Trash2 size={13} aria-hidden />
        </IconButton>
      )}
    </li>
  );
}

/** The song's short ideas: heard, changed, and dragged onto the lanes. */
export function MotifsPage({ project }: { project: ProjectClient }) {
  const motifs = useTable(project.mirror, 'motifs');
  const row = useRow(project.mirror, 'project', PROJECT_ROW);
  // The default stands in until the project row has arrived, which keeps the division into beats
  // valid.
  const ppq = row?.metadata.ppq ?? DEFAULT_PPQ;
  const grooves = Object.keys(row?.grooves ?? {});
  const { sel, playing } = useMotifPanel();
  // Where the menu opens, in viewport pixels; null means it is closed.
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const edit = canEditProject();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another song has other motifs.
  useEffect(() => {
    // A selection from the previous song would point at a foreign id. The returned stopAudition
    // runs as the cleanup, both when the project changes and when the page goes away.
    useMotifPanel.setState({ sel: null });
    return stopAudition;
  }, [project]);
  // Undefined once the selected motif is deleted, which hides the chain editor without touching
  // the store. The edits below use with and toSpliced, which copy, so the mirror's own array is
  // not changed in place.
  const selected = motifs.find(({ id }) => id === sel);
  const chain = selected?.transforms ?? [];
  return (
    <section className="mu-mo" aria-label={tx('动机')}>
      <button type="button" className="btn s sm" disabled={!edit} onClick={() => openMusicDialog({ kind: 'motif' })}>
        {tx('注册为动机…')}
      </button>
      {motifs.length === 0 && <p className="mu-hint">{tx('还没有动机')}</p>}
      <ul>
        {motifs.map((motif) => (
          <MotifRow
            key={motif.id}
            project={project}
            m={motif}
            ppq={ppq}
            on={motif.id === sel}
            playing={motif.id === playing}
            edit={edit}
            n={motif.transforms?.length ?? 0}
          />
        ))}
      </ul>
      {selected && (
        <div className="mu-mo-chain">
          {chain.map((link, index) => (
            <TransformChip
              key={index}
              t={link}
              grooves={grooves}
              onChange={(next) => void setChain(selected, chain.with(index, next))}
              onRemove={() => void setChain(selected, chain.toSpliced(index, 1))}
            />
          ))}
          <IconButton
            label={tx('添加变换')}
            onClick={(event) => {
              const { left, bottom } = event.currentTarget.getBoundingClientRect();
              setMenu({ x: left, y: bottom + 4 });
            }}
          >
            <Plus size={13} aria-hidden />
          </IconButton>
          {menu && (
            <PopupMenu
              {...menu}
              label={tx('添加变换')}
              items={newTransforms(grooves).map((link) => ({
                id: link.op,
                label: TRANSFORMS[link.op](),
                // The new link goes to the end of the chain.
                run: () => void setChain(selected, [...chain, link]),
              }))}
              onClose={() => setMenu(null)}
            />
          )}
        </div>
      )}
    </section>
  );
}
