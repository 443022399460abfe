/*
 * Draws the column of heads beside the lanes, but only for the rows in sight. The shared layout
 * says where each row lies, and the kind of its id decides which head it gets; open lanes get
 * heads of their own below it. The column doesn't scroll by itself: wheel and focus movements are
 * handed to the arrangement, whose new scroll position then changes the range of rows drawn here.
 * The outer box is there even while unfilled, so its listeners can be attached once.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef } from 'react';
import { useProjectStatus, useRow } from '../../mirror/index.ts';
import { laneBandOf } from '../../places/index.ts';
import { canEditProject } from '../../session/index.ts';
import {
  currentArrangement,
  isBusRow,
  isFolderTab,
  lanesOfRow,
  ownerOfRow,
  rowTop,
  useArrangeTools,
  useArrangeView,
  useRowLayout,
  visibleRows,
} from '../../state/index.ts';
import { folderOf } from '../lanes/model.ts';
import { AddTrack } from './AddTrack.tsx';
import { BusHead } from './BusHead.tsx';
import { FolderHead } from './FolderHead.tsx';
import { TrackHead } from './TrackHead.tsx';

/** Tells screen readers which clip the arrow keys have reached. */
function ChosenClip({ project }: { project: ProjectClient }) {
  // Takes the first id of the set. An empty selection gives an empty id.
  const [clipId = ''] = useArrangeView((view) => view.selClips);
  // The id may belong to either table, so both are asked; the track is then found through the one
  // that answers.
  const clip = useRow(project.mirror, 'clips', clipId);
  const sound = useRow(project.mirror, 'audioClips', clipId);
  const track = useRow(project.mirror, 'tracks', clip?.trackId ?? sound?.trackId ?? '');
  const place = clip && { name: track?.name ?? '', first: clip.startBar, last: clip.endBar };
  // A sound is told by its file name alone: "loops/kick.wav" is read as "kick.wav".
  const text = place ? tx('{name}，第 {first} 到 {last} 小节', place) : sound?.source.path.replace(/^.*[/\\]/, '');
  return (
    <p className="mu-spoken" aria-live="polite">
      {text}
    </p>
  );
}

/** The column of track heads: a list box, whose rows lie beside those of the lanes. It stays empty until it is to be filled. */
export function TrackHeads({ project, filled }: { project: ProjectClient; filled: boolean }) {
  const column = useRef<HTMLDivElement>(null);
  const layout = useRowLayout();
  // Returned as text, such as "3 12", because equal strings count as unchanged. Scrolling within
  // the same rows then draws nothing anew, whereas a fresh object would each time.
  const range = useArrangeView(({ scrollY, height }) => {
    // A view without height yet is taken as one pixel high, so the range isn't asked for an empty
    // stretch.
    const { first, last } = visibleRows(layout, scrollY, scrollY + Math.max(1, height));
    return `${first} ${last}`;
  });
  const selTrack = useArrangeView((view) => view.selTrack);
  const reorderAt = useArrangeTools((tools) => tools.reorderAt);
  const canEd = useProjectStatus(project) === 'ready' && canEditProject();
  const [first, last] = range.split(' ').map(Number);

  useEffect(() => {
    const element = column.current;
    if (!element) return;
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      // Fetched at each event rather than once, as the effect runs only at mounting.
      const lanes = currentArrangement();
      // Mode 1 counts in lines, taken as 16 pixels each: 3 lines make 48.
      const dy = event.deltaY * (event.deltaMode === 1 ? 16 : 1);
      // With Alt the wheel zooms around the pointer's height. The exponential makes steps cancel
      // out: 100 pixels down give a factor of about 0.74, 100 up about 1.35.
      if (event.altKey) lanes?.zoomRows(event.clientY - element.getBoundingClientRect().top, Math.exp(-dy * 0.003));
      else lanes?.scrollBy(0, dy);
    };
    // The browser scrolls a head into sight whose button gets the focus; the lanes must come along.
    const onScroll = () => {
      const { scrollTop } = element;
      // Setting the position back to 0 raises this event once more, and that one ends here.
      if (scrollTop === 0) return;
      element.scrollTop = 0;
      currentArrangement()?.scrollBy(0, scrollTop);
    };
    // Must not be passive, or the browser would ignore preventDefault and scroll by itself.
    element.addEventListener('wheel', onWheel, { passive: false });
    element.addEventListener('scroll', onScroll);
    return () => {
      element.removeEventListener('wheel', onWheel);
      element.removeEventListener('scroll', onScroll);
    };
  }, []);

  // Each row keeps its index in the whole order, which its top depends on: with first = 3, the
  // third one drawn is row 5.
  const rows = layout.order.slice(first, last + 1).map((id, index) => ({ id, row: first + index }));
  // The list box may name only a head that is in the document, so a selected track out of sight
  // isn't named.
  const shownTrack = rows.some(({ id }) => id === selTrack);
  return (
    <div
      ref={column}
      className="mu-heads mu-tracks"
      role="listbox"
      aria-label={tx('轨道')}
      aria-activedescendant={shownTrack ? `mu-head-${selTrack}` : undefined}
      tabIndex={0}
    >
      {filled && (
        <div className="mu-heads-in" style={{ height: layout.tops[layout.n] }}>
          {rows.map(({ id, row }) => {
            const place = { project, top: rowTop(layout, row), height: layout.rowH, canEd };
            if (isFolderTab(id)) return <FolderHead key={id} id={folderOf(id)} {...place} />;
            if (isBusRow(id)) return <BusHead key={id} id={ownerOfRow(id)} {...place} />;
            return <TrackHead key={id} id={id} {...place} />;
          })}
          {rows.flatMap(({ id, row }) =>
            lanesOfRow(layout, id).map((lane, index) => {
              // A lane without a known head still gets its empty box, which keeps the column level
              // with the lanes. With a row top of 120, rows of 60 and lanes of 40, the second lane
              // lies at 220.
              const LaneHead = laneBandOf(lane)?.head;
              return (
                <div
                  key={`${id}/${lane}`}
                  className="mu-lane-head"
                  style={{ top: rowTop(layout, row) + layout.rowH + index * layout.laneH, height: layout.laneH }}
                >
                  {LaneHead && <LaneHead project={project} trackId={ownerOfRow(id)} lane={lane} />}
                </div>
              );
            }),
          )}
          <ChosenClip project={project} />
          <AddTrack project={project} top={layout.tops[layout.n]} disabled={!canEd} />
          {reorderAt !== null && <hr className="mu-reorder" style={{ top: rowTop(layout, reorderAt) }} />}
        </div>
      )}
    </div>
  );
}
