/*
 * Joins a canvas element, a painter and a point editor into one editable automation lane. An
 * effect builds painter and editor together for a given lane and tears them down when the lane
 * changes. Pointer events go to the editor, the editor asks the painter for a new frame, and the
 * painter reads points, selection and range back from the editor. Values that change between
 * renders reach both through a ref, so a new size or label does not rebuild them and lose a drag.
 */
import { buildBarMap, type ControlPointRow, PROJECT_ROW, type TimelineView } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { followDrag, type Scrollable } from '../../../kit/drag/index.ts';
import { type CanvasPainter, createPainter, createPaletteSource, TRACK_SLOTS } from '../../canvas/index.ts';
import { canEditProject } from '../../session/index.ts';
import { useAutomationLanes } from '../../state/index.ts';
import { LanePointDrag } from '../editor/lane-point-drag.ts';
import { changedStretch } from '../model/index.ts';
import { useAutomatableParams } from './automatable.ts';
import { useLaneMenu } from './lane-menu.ts';
import { paintLane } from './paint.ts';
import { laneInfo, laneRowOf, pointsOf, restingValue } from './targets.ts';

type Range = readonly [number, number] | null;

interface LaneCanvasProps {
  project: ProjectClient;
  owner: string;
  lane: string;
  /** Who shows the lane: its track's row, or the piano roll. */
  where: string;
  className: string;
  width: number;
  height: number;
  /** The frames' group that is painted anew when the view moves. */
  group: string;
  view: () => TimelineView;
  /** What the lane scrolls with. */
  scroll: () => Scrollable | null;
  /** Holds the probes of the canvas's colours. */
  probes: (canvas: HTMLElement) => HTMLElement | null;
  label?: (usual: string) => string;
}

/** One lane with its curve, which the pointer and the keys change. */
export function LaneCanvas(props: LaneCanvasProps) {
  const { project, owner, lane, where, width, height, className } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  const painter = useRef<CanvasPainter | null>(null);
  const [editor, setEditor] = useState<LanePointDrag | null>(null);
  const tool = useAutomationLanes((lanes) => lanes.tool);
  const params = useAutomatableParams(project, owner);
  const info = laneInfo(project, owner, lane);
  // The canvas asks for these in every frame.
  const latest = useRef({ ...props, info });
  // Written during every render, because the effect below does not list size, spec, view or label
  // among its dependencies. Its closures must read through this ref, or they would keep the values
  // of the render that made them.
  latest.current = { ...props, info };

  useEffect(() => {
    const element = canvas.current;
    const root = element && latest.current.probes(element);
    // Without the element that holds the colour probes nothing is built; the editor stays null and
    // the handlers below do nothing with it.
    if (!element || !root) return;
    const { mirror } = project;
    const palette = createPaletteSource(root);
    const read = () => pointsOf(project, owner, lane);
    const made = new LanePointDrag({
      ref: { where, key: lane },
      target: () => latest.current.info.target,
      spec: () => latest.current.info.spec,
      view: () => latest.current.view(),
      height: () => latest.current.height,
      barMap() {
        const row = mirror.getRow('project', PROJECT_ROW);
        // Until the project row has arrived, the bar map is built from a single bar without meter
        // changes.
        return buildBarMap(row?.timelineMap ?? { totalBars: 1, meterChanges: [] }, row?.metadata.ppq);
      },
      read,
      // The painter is declared further down, so it may only be reached from inside this function.
      // Reading it directly while the editor is being constructed would throw.
      invalidate: () => own.invalidate(),
      label: (usual) => latest.current.label?.(usual) ?? usual,
    });
    let shown:
      | { look: string; selected: ReadonlySet<string>; points: readonly ControlPointRow[]; range: Range }
      | undefined;
    const own = createPainter(element, latest.current.group, (painting) => {
      const { box, target } = made;
      const pal = palette.get();
      const track = mirror.getRow('tracks', owner);
      // A track without its own colour takes its place in the track order. An unknown owner has
      // index -1, which becomes 0, and the remainder starts the colours again once the slots run
      // out.
      const slot = (track?.colorSlot ?? Math.max(0, mirror.trackOrder().indexOf(owner))) % TRACK_SLOTS;
      const points = made.points();
      const selected = made.selIds();
      const range = made.selRange();
      const resting = restingValue(project, target, box.spec);
      const off = laneRowOf(project, owner, lane)?.off === true;
      // Everything that alters the whole picture goes into this string: a different view, size,
      // palette or resting value makes it differ and forces a full paint. A new input to the
      // painting that affects more than the moved points has to be added here, or a drag leaves
      // old pixels standing.
      const look = JSON.stringify([box, resting, off, slot, pal.gen, element.width, element.height]);
      // Under the pointer only the stretch around what it moves is painted anew.
      const isSame = made.dragging && shown?.look === look && shown.selected === selected;
      // Undefined asks for a full paint. A stretch is worked out only during a drag, with the same
      // look and the very same selection set, by comparing the last painted points and range with
      // the current ones.
      const changed = isSame && shown ? changedStretch(shown, { points, range }) : undefined;
      paintLane(painting, { box, points, selected, range, resting, off, colors: pal.slots[slot], pal }, changed);
      // Kept after each paint, partial or full, since the next comparison must start from what is
      // on the canvas now.
      shown = { look, selected, points, range };
    });
    painter.current = own;
    // The new painter gets its size here because the size effect below runs only when width or
    // height changes, not when the lane does.
    own.resize(latest.current.width, latest.current.height);
    setEditor(made);
    const ends = [
      palette.subscribe(own.invalidate),
      mirror.subscribe(({ tables, reset }) => {
        // Changes to other tables leave this canvas alone; a reset repaints whatever it names.
        if (reset || ['lanes', 'controlPoints', 'strips'].some((table) => tables.has(table as 'lanes')))
          own.invalidate();
      }),
      useAutomationLanes.subscribe((now, before) => now.sel !== before.sel && own.invalidate()),
    ];
    // Subscriptions end first, so none of them can ask a disposed painter for a frame. Clearing
    // the ref keeps the later effects from reaching the old painter.
    return () => {
      for (const end of ends) end();
      made.dispose();
      own.dispose();
      palette.dispose();
      painter.current = null;
    };
  }, [project, owner, lane, where]);

  useEffect(() => painter.current?.resize(width, height), [width, height]);
  // The parameters are not passed on; their change is the signal to paint again, since the lane's
  // target and spec may have changed with them.
  useEffect(() => void (params && painter.current?.invalidate()), [params]);

  const at = ({ clientX, clientY, currentTarget }: { clientX: number; clientY: number; currentTarget: Element }) => {
    const { left, top } = currentTarget.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  };
  const onPointerDown = (event: PointerEvent) => {
    event.stopPropagation();
    const { nativeEvent, currentTarget } = event;
    // The drag is followed only if the editor accepts the press.
    if (!editor?.down(nativeEvent, at(event))) return;
    followDrag(nativeEvent, {
      element: currentTarget,
      axis: 'x',
      scroll: props.scroll(),
      // React clears currentTarget once the handler returns, so the element is taken at the press
      // and handed on. Its position is measured again for each move, which keeps the coordinates
      // right when the lane scrolls under the pointer.
      move: (moved) => editor.move(moved, at({ clientX: moved.clientX, clientY: moved.clientY, currentTarget })),
      done: () => editor.up(),
      cancel: () => editor.cancel(),
    });
  };
  return (
    // biome-ignore lint/a11y: the lane is edited with the keys of the music editors
    <div
      className={canEditProject() ? className : `${className} ro`}
      data-keys="automation"
      data-track={owner}
      data-lane={lane}
      data-tool={tool}
      role="group"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its points are chosen and moved with the keys
      tabIndex={0}
      aria-label={info.name}
      onFocus={() => editor?.activate()}
      onPointerDown={onPointerDown}
      onDoubleClick={(event) => {
        event.stopPropagation();
        editor?.dbl(at(event));
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
        // The editor selects at the pointer before the menu opens, so that the menu meets the new
        // selection.
        editor?.selectAt(at(event));
        useLaneMenu.setState({
          menu: { ref: { where, key: lane }, owner, at: { x: event.clientX, y: event.clientY } },
        });
      }}
    >
      <canvas ref={canvas} aria-hidden />
    </div>
  );
}
