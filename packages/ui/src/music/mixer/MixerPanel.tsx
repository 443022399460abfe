/*
 * Lays out the strips of the song, with the master apart from the others, and keeps the selection
 * up to date on clicks. The strip list feeds the columns, the toolbar and the meters. The measured
 * height of the view sets a density level that the columns and the meters share. Selection lives
 * in the mixer's store, and a click on a track's strip also selects that track in the arrangement.
 */
import { tx } from '@lumivane/core/i18n';
import { MASTER } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { canEditProject } from '../session/index.ts';
import { useArrangeView, useMixerView } from '../state/index.ts';
import { MixerToolbar } from './MixerToolbar.tsx';
import { MeterCanvases } from './meters/index.ts';
import { busesOf, type StripInfo, useStripList } from './model/index.ts';
import { MixerPopoverHost } from './popovers/index.ts';
import { densityOf, FolderTab, StripColumn } from './strips/index.ts';

/** What is selected after a click: one more with Ctrl or Meta, all between with Shift. */
function selectionAfter(event: MouseEvent, id: string, strips: readonly StripInfo[], sel: readonly string[]): string[] {
  // Comes before the check for Shift, so with both held the click toggles one strip.
  if (event.ctrlKey || event.metaKey) return sel.includes(id) ? sel.filter((one) => one !== id) : [...sel, id];
  // Strips of the style "bfolder" can't be part of a range.
  const order = strips.filter(({ style }) => style !== 'bfolder').map((strip) => strip.id);
  // The range starts from the last id in the selection. If there is none, or it isn't in the
  // order, the click selects just its own strip.
  const from = order.indexOf(sel.at(-1) ?? '');
  if (!event.shiftKey || from < 0) return [id];
  const to = order.indexOf(id);
  // Works in both directions and replaces the old selection: with A, B, C, D in order and C last
  // selected, Shift on A gives A, B, C.
  return [...new Set([...order.slice(Math.min(from, to), Math.max(from, to) + 1), sel.at(-1)!])];
}

/** All strips of the song side by side. */
export function MixerPanel({ project }: { project: ProjectClient }) {
  const strips = useStripList(project);
  const selected = useMixerView((view) => view.sel);
  // The value isn't used; the subscription draws the panel again when `cap` changes.
  useMixerView((view) => view.cap);
  const view = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(0);
  useEffect(() => {
    const observer = new ResizeObserver(([{ contentRect }]) => setHeight(contentRect.height));
    // The element is there by now, since effects run after the first render and the panel draws it
    // in every case.
    observer.observe(view.current!);
    return () => observer.disconnect();
  }, []);
  const editable = canEditProject();
  const buses = busesOf(strips);
  // The height starts at 0, so the first render uses the density for that until the observer
  // reports.
  const level = densityOf(height);
  const select = (event: MouseEvent, info: StripInfo) => {
    // Reads the store at the click, so the change builds on the latest selection and not on that
    // of the last render.
    const sel = selectionAfter(event, info.id, strips, useMixerView.getState().sel);
    useMixerView.setState({ sel });
    if (info.track) useArrangeView.setState({ selTrack: info.id });
  };
  const column = (info: StripInfo) => (
    <StripColumn
      key={info.id}
      project={project}
      info={info}
      buses={buses}
      editable={editable}
      level={level}
      selected={selected.includes(info.id)}
      onSelect={(event) => select(event, info)}
    />
  );
  // Taken out of the row and drawn after its section. Without a master in the list, nothing is
  // drawn there.
  const master = strips.find(({ id }) => id === MASTER);
  return (
    <div className="mu-mx">
      <MixerToolbar project={project} strips={strips} />
      <div ref={view} className="mu-mx-view" data-level={level}>
        <section className="mu-mx-strips" aria-label={tx('混音台')}>
          {strips.map((info) => {
            if (info.id === MASTER) return null;
            if (info.folder)
              return <FolderTab key={info.id} name={info.name} folder={info.folder} editable={editable} />;
            return column(info);
          })}
        </section>
        {master && column(master)}
        <MeterCanvases project={project} strips={`${level} ${strips.map(({ id }) => id).join()}`} />
      </div>
      <MixerPopoverHost project={project} />
    </div>
  );
}
