/*
 * Holds the zoom and scroll of the arrangement and keeps the playhead in sight. Changes of time
 * zoom and scroll go through move to the shared store, and the zoom methods read the result back,
 * since the store may settle on another value than the one asked for. Drawing values come from
 * scene, which must already follow the store when move returns, because frame uses it right
 * afterwards.
 */
import { barStartTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type CanvasPalette, PlayheadLine } from '../../canvas/index.ts';
import {
  clamp,
  moveArrangeView,
  ROW,
  rowTop,
  setRowHeight,
  setRowOrder,
  useArrangeView,
  useRowLayout,
} from '../../state/index.ts';
import { ArrangeModel } from '../lanes/model.ts';
import { newStats, type Scene, tickAtX, xOf } from '../lanes/scene.ts';

export interface ArrangeElements {
  root: HTMLElement;
  lanes: HTMLElement;
  content: HTMLCanvasElement;
  overlay: HTMLCanvasElement;
  ruler: HTMLCanvasElement;
  /** Holds the ruler's canvas and its marks. */
  marks: HTMLElement;
  playhead: HTMLElement;
}

/**
 * Pixels for one line, for wheels that report lines.
 */
const LINE = 16;
/**
 * In a view 1000 pixels wide, the playhead reaching 750 moves the view so that it stands at 100.
 */
const FOLLOW_AT = 0.75;
const FOLLOW_TO = 0.1;

/** Which part of the song shows: zoom, scroll, and the playhead that the view follows. */
export abstract class Viewport {
  readonly project: ProjectClient;
  readonly els: ArrangeElements;
  readonly model: ArrangeModel;
  readonly scene: Scene;
  dpr = 1;
  playing = false;
  follow = true;
  lastJump = -1;
  lastX: number | null = null;
  lastHidden = true;
  readonly line: PlayheadLine;

  constructor(project: ProjectClient, els: ArrangeElements, pal: CanvasPalette) {
    this.project = project;
    this.els = els;
    this.model = new ArrangeModel(project.mirror);
    this.line = new PlayheadLine(els.playhead);
    // The order must be in the store before the scene takes its layout from there below.
    setRowOrder(this.model.order, this.model.buses());
    this.scene = {
      v: { pxPerTick: 0.03, originTick: 0, width: 0 },
      dpr: 1,
      rowH: ROW.height,
      scrollY: 0,
      height: 0,
      layout: useRowLayout.getState(),
      model: this.model,
      pal,
      selTrack: null,
      selClips: new Set(),
      flashes: [],
      ghosts: [],
      cut: null,
      dropTarget: null,
      zooming: false,
      bare: true,
      stats: newStats(),
    };
  }

  /** A gesture runs: the view stays where it is. */
  abstract get dragging(): boolean;

  get barMap() {
    return this.model.barMap;
  }

  /** Once per animation frame: moves the playhead, and the view after it. */
  frame(): void {
    const { tick, playing, jumpGen } = this.project.playhead.read();
    if (playing !== this.playing) {
      this.playing = playing;
      // Starting to play takes up following again, even if the user had scrolled away.
      if (playing) this.follow = true;
    }
    const { width } = this.scene.v;
    let x = xOf(this.scene.v, tick);
    const jumped = jumpGen !== this.lastJump;
    this.lastJump = jumpGen;
    if (playing && width > 0 && !this.dragging) {
      const inside = x >= 0 && x <= width;
      if (inside) this.follow = true;
      // Once the user has scrolled away, follow is false and the view stays put until the playhead
      // is seen again or playing restarts.
      if (this.follow && (x >= width * FOLLOW_AT || x < 0 || (jumped && !inside))) {
        this.move({ originTick: tick - (width * FOLLOW_TO) / this.scene.v.pxPerTick });
        x = xOf(this.scene.v, tick);
      }
    }
    const hidden = x < -1 || x > width + 1;
    const { style } = this.els.playhead;
    if (hidden !== this.lastHidden) {
      this.lastHidden = hidden;
      style.visibility = hidden ? 'hidden' : 'visible';
    }
    // While hidden the line is not placed, and lastX keeps the last place that was seen.
    if (hidden) return;
    this.lastX = Math.round(x * this.dpr) / this.dpr;
    this.line.place(x, this.project.playhead.ticksPerSecond * this.scene.v.pxPerTick, this.dpr);
  }

  onWheel = (event: WheelEvent): void => {
    // Keeps the browser from zooming or scrolling the page; this needs a listener that is not
    // passive.
    event.preventDefault();
    // The modes are pixels, lines and pages, a page being the height of the lanes: 3 lines make 48
    // pixels.
    const unit = [1, LINE, this.scene.height][event.deltaMode] ?? 1;
    const dx = event.deltaX * unit;
    const dy = event.deltaY * unit;
    const { x, y } = this.xy(event);
    if (event.ctrlKey || event.metaKey) {
      // A pinch on a touchpad comes as small steps with Ctrl.
      const speed = event.ctrlKey && !event.metaKey && Math.abs(dy) < 40 ? 0.012 : 0.003;
      // The exponential lets equal steps up and down cancel out: at 0.003, a dy of 100 gives about
      // 0.74 and -100 about 1.35.
      this.zoomAt(clamp(x, 0, this.scene.v.width), Math.exp(-dy * speed));
      return;
    }
    if (event.altKey) {
      this.zoomRows(y, Math.exp(-dy * 0.003));
      return;
    }
    const sideways = dx + (event.shiftKey ? dy : 0);
    this.scrollBy(sideways, event.shiftKey ? 0 : dy);
  };

  /** The whole song, with room to go on. */
  showAll(): void {
    // The start of the bar after the last is the song's end. A song of 4 bars is shown as 8.
    this.move({ pxPerTick: this.scene.v.width / barStartTick(this.barMap, Math.max(8, this.barMap.totalBars) + 1) });
    this.move({ originTick: 0, scrollY: 0 });
  }

  zoomAt(x: number, factor: number): void {
    const { v } = this.scene;
    const tick = tickAtX(v, x);
    this.move({ pxPerTick: v.pxPerTick * factor });
    // The origin must fit the zoom that was really taken, or the tick under x would slip. Tick
    // 1000 at x 200 and 0.5 pixels per tick gives origin 600.
    const { pxPerTick } = useArrangeView.getState();
    this.move({ originTick: tick - x / pxPerTick });
  }

  zoomRows(y: number, factor: number): void {
    const { rowH, scrollY } = this.scene;
    setRowHeight(rowH * factor);
    // Uses the height that was really set, so the row under y stays there: scrollY 100, y 50 and
    // doubled rows give 150 * 2 - 50 = 250.
    const grown = useArrangeView.getState().rowH / rowH;
    this.move({ scrollY: (scrollY + y) * grown - y });
  }

  box = (): DOMRect => this.els.lanes.getBoundingClientRect();

  scrollBy(dx: number, dy: number): boolean {
    const before = useArrangeView.getState();
    this.move({ originTick: before.originTick + dx / before.pxPerTick, scrollY: before.scrollY + dy });
    const now = useArrangeView.getState();
    // Scrolling only up or down, or against the song's start, does not end the following.
    if (now.originTick !== before.originTick) this.userMoved();
    return now.originTick !== before.originTick || now.scrollY !== before.scrollY;
  }

  /** Scrolls a track, or a stretch of it, into view. */
  reveal(trackId: string, stretch?: { startTick: number; endTick: number }): void {
    const { layout, scrollY, height, rowH, v } = this.scene;
    const row = layout.order.indexOf(trackId);
    if (row < 0) return;
    const top = rowTop(layout, row);
    // Goes the shorter way: a row above lands at the top edge, one below at the bottom edge.
    if (top < scrollY || top + rowH > scrollY + height)
      this.move({ scrollY: top < scrollY ? top : top + rowH - height });
    const left = stretch && xOf(v, stretch.startTick);
    // Only the start of the stretch has to be visible, and within 24 pixels of the right edge it
    // does not count as such.
    if (left === undefined || (left >= 0 && left < v.width - 24)) return;
    this.userMoved();
    this.move({ originTick: stretch!.startTick - (v.width * FOLLOW_TO) / v.pxPerTick });
  }

  /** The playhead is followed again once it comes back into view. */
  userMoved(): void {
    this.follow = false;
  }

  /**
   * Takes x from the window's left edge, as clientX gives it.
   */
  tickAtPage = (x: number): number => tickAtX(this.scene.v, x - this.box().left);

  xy({ clientX, clientY }: { clientX: number; clientY: number }): { x: number; y: number } {
    const { left, top } = this.box();
    return { x: clientX - left, y: clientY - top };
  }

  /** Within what there is to be seen. */
  move = (to: Parameters<typeof moveArrangeView>[2]): void => {
    const { tops, n } = useRowLayout.getState();
    moveArrangeView(this.barMap, tops[n], to, this.project.playhead.read().tick);
  };
}
