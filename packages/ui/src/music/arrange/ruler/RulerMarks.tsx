/*
 * Lays buttons for tempo, meter, chord and section marks over the ruler, with strips beside them
 * for dragging the loop and the playhead. Rows of the project mirror become marks measured in
 * ticks, and each mark carries the resolver that a drag calls with the distance moved. A press
 * goes to dragRulerItem, which either publishes a preview that is read back here, or selects the
 * mark and opens its popup. A double click on a row adds a mark through addRulerMark and opens the
 * same popup on it.
 */
import { tx } from '@lumivane/core/i18n';
import { barStartTick, buildBarMap, PROJECT_ROW, snapTick, tickOf } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type CSSProperties, type MouseEvent, type PointerEvent, useCallback, useMemo, useState } from 'react';
import { useProjectStatus, useRow, useTable } from '../../mirror/index.ts';
import { dragLoopOnRuler, type LoopPart, setLoopRegion } from '../../ruler/index.ts';
import { canEditProject } from '../../session/index.ts';
import { currentArrangement, followingLanes, useArrangeTools, useArrangeView } from '../../state/index.ts';
import { type DragHandle, dragRulerItem, useRulerDrag } from './drag.ts';
import { RULER_LAYOUT } from './draw.ts';
import { chordDrag, meterDrag, sectionDrag, tempoDrag } from './handles.ts';
import { addRulerItem } from './items.ts';
import { KIND_LABELS, sectionLabel } from './labels.ts';
import { chordId, meterId, type RulerItem, tempoId } from './lists.ts';
import { dragPlayhead } from './playhead.ts';
import { type EditedItem, RulerItemPopup } from './RulerItemPopup.tsx';

/** Where each kind has its row. */
const ROWS: Record<RulerItem['kind'], number> = {
  tempo: RULER_LAYOUT.tempoY,
  meter: RULER_LAYOUT.meterY,
  chord: RULER_LAYOUT.chordY,
  section: RULER_LAYOUT.secY,
};

/** Adds a mark on an empty place of its row. Gives the new one. */
export async function addRulerMark(
  kind: RulerItem['kind'],
  event: MouseEvent<HTMLElement>,
  project: ProjectClient,
): Promise<RulerItem | null> {
  const row = project.mirror.getRow('project', PROJECT_ROW);
  if (!row || !canEditProject()) return null;
  // The row has to be measured before anything is awaited, because React clears currentTarget once
  // the event has been handled.
  const { left } = event.currentTarget.getBoundingClientRect();
  const view = useArrangeView.getState();
  // The row's left edge stands for originTick. With originTick 960 and 0.1 pixels per tick, a
  // click 48 pixels in gives 960 + 480 = 1440. A click before the start of the song counts as tick
  // 0.
  const tick = Math.max(0, view.originTick + (event.clientX - left) / view.pxPerTick);
  const map = buildBarMap(row.timelineMap, row.metadata.ppq);
  // Only a tempo mark is snapped here. Meters and sections need no more than the bar of the tick,
  // and a chord gets its place from chordSlotAt.
  return addRulerItem(kind, kind === 'tempo' ? snapTick(tick, map, view, 'smart') : tick);
}

/**
 * A mark ready to be shown. a and b are ticks and are equal for tempo and meter, which have no
 * length; edges exist on sections alone, as they alone can be resized.
 */
interface Mark extends RulerItem {
  a: number;
  b: number;
  text: string;
  resolve: DragHandle['resolve'];
  edges?: { start: DragHandle['resolve']; end: DragHandle['resolve'] };
}

/**
 * The pixels per tick stay a CSS variable, so a zoom moves the marks without a new render. At 0.1,
 * ticks 960 to 1920 give left 96px and width 96px; a mark without length gets no width, so its own
 * content can size it.
 */
const place = (a: number, b: number): CSSProperties => ({
  left: `calc(var(--mu-ppt) * ${a}px)`,
  ...(b > a && { width: `calc(var(--mu-ppt) * ${b - a}px)` }),
});

/** As a `ref`: scrolls with the lanes. A value handed down to the marks would cost each frame of that the style of them all. */
const scrollWithLanes = followingLanes(({ style }, { pxPerTick, originTick }) => {
  // The shift is negative since a later origin moves the marks to the left: origin 960 at 0.1
  // gives -96px, which brings a mark at tick 960 to the left edge.
  style.transform = `translateX(${-originTick * pxPerTick}px)`;
});

/**
 * The click half of a loop drag: the region stays and only its switch flips. Without a part
 * nothing happens. The state is read at the click, not at render.
 */
function switchLoop(part: LoopPart | null): void {
  const { loop, loopOn } = useArrangeView.getState();
  if (part) setLoopRegion(loop, !loopOn);
}

/** What can be edited on the ruler: playhead, loop, and a row for each kind of mark. */
export function RulerMarks({ project }: { project: ProjectClient }) {
  const row = useRow(project.mirror, 'project', PROJECT_ROW);
  const sections = useTable(project.mirror, 'sections');
  // canEditProject is a plain call, not a subscription, so this value is as old as the last
  // render. The functions that send edits ask again.
  const canEdit = useProjectStatus(project) === 'ready' && canEditProject();
  const selected = useArrangeTools((tools) => tools.laneSel);
  const preview = useRulerDrag((drag) => drag.preview);
  const [edited, setEdited] = useState<EditedItem | null>(null);
  const close = useCallback(() => setEdited(null), []);
  const timeline = row?.timelineMap;
  const ppq = row?.metadata.ppq;
  // Hooks can't be skipped, so until the row is there a map of one bar stands in for it.
  const map = useMemo(() => buildBarMap(timeline ?? { totalBars: 1, meterChanges: [] }, ppq), [timeline, ppq]);
  // The drag preview is kept out of the dependencies, so a moving pointer doesn't rebuild the
  // marks and their resolvers.
  const marks = useMemo<Mark[]>(() => {
    const tempos = (timeline?.tempoAutomation ?? []).map((point): Mark => {
      const at = tickOf(map, point.position);
      // Two decimals at most and no trailing zeros: 120.456 shows as 120.46, and 120 stays 120.
      const text = String(Math.round(point.bpm * 100) / 100);
      return { kind: 'tempo', id: tempoId(point), a: at, b: at, text, resolve: tempoDrag(map, point) };
    });
    const meters = map.meters.map((change): Mark => {
      const at = barStartTick(map, change.bar);
      const text = `${change.numerator}/${change.denominator}`;
      return { kind: 'meter', id: meterId(change), a: at, b: at, text, resolve: meterDrag(map, change) };
    });
    const chords = sections.flatMap((section) =>
      (section.chordProgression ?? []).map((chord): Mark => {
        // A chord's bar counts from the start of the song, not of its section, so the section's
        // start isn't added.
        const a = barStartTick(map, chord.bar) + chord.onsetTickInBar;
        return {
          kind: 'chord',
          id: chordId(section, chord),
          a,
          b: a + chord.durationTicks,
          text: chord.symbol || chord.roman,
          resolve: chordDrag(map, section, chord),
        };
      }),
    );
    // endBar is the last bar inside the section, so the mark runs to the start of the bar after
    // it: bars 5 to 8 end where bar 9 starts.
    const parts = sections.map(
      (section): Mark => ({
        kind: 'section',
        id: section.id,
        a: barStartTick(map, section.startBar),
        b: barStartTick(map, section.endBar + 1),
        text: sectionLabel(section.type),
        resolve: sectionDrag(map, section, sections, 'body'),
        edges: {
          start: sectionDrag(map, section, sections, 'start'),
          end: sectionDrag(map, section, sections, 'end'),
        },
      }),
    );
    return [...tempos, ...meters, ...chords, ...parts];
  }, [timeline, map, sections]);

  const open = ({ kind, id }: RulerItem, { left, bottom }: Pick<DOMRect, 'left' | 'bottom'>) => {
    useArrangeTools.setState({ laneSel: { kind, id } });
    useArrangeView.setState({ focus: 'tracks', inHand: 'mark' });
    setEdited({ kind, id, x: left, y: bottom + 4 });
  };
  const press = (event: PointerEvent, mark: Mark, resolve: DragHandle['resolve']) => {
    // An edge of a mark isn't the mark.
    event.stopPropagation();
    // The press may have landed on an edge; the popup is still placed by the whole mark.
    const item = (event.target as Element).closest('.mu-rl-item');
    // Without the right to edit, the drag gets no proposal and so no preview, but a click still
    // opens the popup.
    const moves = (ticks: number) => (canEdit ? resolve(ticks) : null);
    dragRulerItem(event.nativeEvent, `${mark.kind}:${mark.id}`, {
      resolve: moves,
      click: () => item && open(mark, item.getBoundingClientRect()),
    });
  };
  const add = async (event: MouseEvent<HTMLElement>, kind: RulerItem['kind']) => {
    // Taken before the await for the same reason as the measuring in addRulerMark.
    const at = { left: event.clientX, bottom: event.currentTarget.getBoundingClientRect().bottom };
    const added = await addRulerMark(kind, event, project);
    if (added) open(added, at);
  };

  return (
    <div className="mu-rl">
      <div
        className="mu-rl-loop"
        title={tx('拖动划出循环，点一下开关')}
        onPointerDown={({ currentTarget, nativeEvent }) => {
          // The view goes over as a getter, so it can be read afresh while a drag scrolls.
          const ruler = { view: useArrangeView.getState, map, layout: RULER_LAYOUT, scroll: currentArrangement() };
          dragLoopOnRuler(currentTarget, { ...ruler, click: switchLoop }, nativeEvent);
        }}
      />
      <div
        className="mu-rl-time"
        onPointerDown={(event) => event.button === 0 && dragPlayhead(event.nativeEvent, map, event.currentTarget)}
      />
      {Object.entries(ROWS).map(([kind, top]) => (
        // biome-ignore lint/a11y: the marks themselves are buttons
        <div
          key={kind}
          className="mu-rl-row"
          data-row={kind}
          style={{ top }}
          title={canEdit ? tx('双击空处添加') : undefined}
          onDoubleClick={(event) => void add(event, kind as RulerItem['kind'])}
        />
      ))}
      <div ref={scrollWithLanes} className="mu-rl-in">
        {marks.map((mark) => {
          const { kind, id, text } = mark;
          // The key has to be built just as in press. While it matches, the preview's ticks
          // replace the mark's own, and a place that can't be taken is shown as bad.
          const isDragged = preview?.key === `${kind}:${id}`;
          const { a, b } = isDragged ? preview : mark;
          const on = selected?.kind === kind && selected.id === id;
          // A pointer opens the popup through press; onClick answers only to detail 0, as a key
          // press gives, so one mouse click doesn't open it twice. A section's name is left to the
          // canvas, but stays in the title and the label.
          return (
            <button
              key={`${kind}:${id}`}
              type="button"
              className={`mu-rl-item${on ? ' on' : ''}${isDragged && !preview.ok ? ' bad' : ''}`}
              data-kind={kind}
              style={{ ...place(a, b), top: ROWS[kind] }}
              aria-label={`${KIND_LABELS[kind]()} ${text}`}
              title={text}
              onPointerDown={(event) => press(event, mark, mark.resolve)}
              onClick={(event) => event.detail === 0 && open(mark, event.currentTarget.getBoundingClientRect())}
            >
              {kind !== 'section' && text}
              {mark.edges && canEdit && (
                <>
                  <i className="start" onPointerDown={(event) => press(event, mark, mark.edges!.start)} />
                  <i className="end" onPointerDown={(event) => press(event, mark, mark.edges!.end)} />
                </>
              )}
            </button>
          );
        })}
      </div>
      {edited && <RulerItemPopup project={project} item={edited} canEdit={canEdit} map={map} onClose={close} />}
    </div>
  );
}
