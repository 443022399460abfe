/*
 * Draws the peaks of a clip with marks on a canvas and turns presses on it into callbacks.
 * `useCanvasRedraw` gathers all causes for drawing into one animation frame, and `Waveform` gives
 * it the function that draws. The marks belong to the parent: a drag reports seconds through
 * `onMove`, the parent passes new marks, and these bring the next redraw.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type DependencyList, type PointerEvent, type RefObject, useCallback, useEffect, useRef } from 'react';
import { onPixelRatioChange } from '../../kit/appearance/index.ts';
import { followDrag } from '../../kit/drag/index.ts';
import { type CanvasPalette, createPaletteSource, PaletteProbes } from '../canvas/index.ts';
import { clamp } from '../state/index.ts';
import { blankCanvas, type ClipGeometry, drawPeakBars } from './waveform.ts';

/** Draws a canvas at most once a frame: when it is resized, peaks arrive, the theme or one of the values changes. */
export function useCanvasRedraw(
  source: Pick<ProjectClient, 'onPeaks'>,
  draw: (canvas: HTMLCanvasElement, palette: CanvasPalette) => void,
  values: DependencyList,
): { ref: RefObject<HTMLCanvasElement | null>; kick: () => void } {
  const ref = useRef<HTMLCanvasElement>(null);
  // The frame callback outlives the render that asked for it; through this ref it draws with the
  // newest values.
  const newest = useRef(draw);
  newest.current = draw;
  // Id of the frame that is waiting, or 0 for none; the browser gives no frame the id 0.
  const frame = useRef(0);
  const palette = useRef<CanvasPalette | null>(null);
  const kick = useCallback(() => {
    // `||=` asks for a frame only when none waits, so five kicks in a row lead to one drawing.
    frame.current ||= requestAnimationFrame(() => {
      frame.current = 0;
      if (ref.current && palette.current) newest.current(ref.current, palette.current);
    });
  }, []);
  // `values` are not among the dependencies, so the observer and the subscriptions are not rebuilt
  // with each change of the marks.
  useEffect(() => {
    const canvas = ref.current!;
    const colors = createPaletteSource(canvas.parentElement!);
    // Needed before the first kick, as a frame without a palette draws nothing.
    palette.current = colors.get();
    const observer = new ResizeObserver(kick);
    observer.observe(canvas);
    const ends = [
      onPixelRatioChange(kick),
      source.onPeaks(kick),
      colors.subscribe(() => {
        palette.current = colors.get();
        kick();
      }),
    ];
    kick();
    return () => {
      for (const end of ends) end();
      observer.disconnect();
      colors.dispose();
      cancelAnimationFrame(frame.current);
      // Without the reset, `kick` would take the cancelled frame for a waiting one, and nothing
      // would be drawn after a change of `source`.
      frame.current = 0;
    };
  }, [source, kick]);
  // React wants a list of constant length here, so callers must pass the same number of values on
  // each render. `Waveform` passes undefined for a missing stretch.
  useEffect(kick, [kick, ...values]);
  return { ref, kick };
}

export interface WaveMark {
  id: string;
  /** Seconds of the source. */
  at: number;
  kind: 'cut' | 'edge' | 'loop';
  on?: boolean;
}

interface WaveformProps {
  project: ProjectClient;
  geometry: ClipGeometry;
  label: string;
  marks: readonly WaveMark[];
  /** The stretch that counts; the rest is dimmed. */
  stretch?: readonly [start: number, end: number];
  disabled?: boolean;
  onPress?: (id: string | null) => void;
  /** Gives the function that puts all back when the drag is cancelled. */
  onGrab?: () => () => void;
  onMove?: (id: string, second: number) => void;
  onDouble?: (second: number) => void;
}

/**
 * Greatest distance in pixels between the pointer and a mark that still counts as a hit.
 */
const REACH = 7;

/** A clip's sound with marks that can be dragged. */
export function Waveform(props: WaveformProps) {
  const { project, geometry, label, marks, stretch, disabled, onPress, onGrab, onDouble } = props;
  const { clipId, start, end, peakLen } = geometry;
  const { ref } = useCanvasRedraw(
    project,
    (canvas, palette) => {
      const blank = blankCanvas(canvas, palette.bg);
      if (!blank) return;
      const { context, width, height } = blank;
      const tiles = project.audioClipPeaks(clipId, 0, Math.ceil(peakLen), peakLen / width);
      drawPeakBars(context, tiles, 0, peakLen, 0, 4, width, height - 8, palette.slots[0].edge);
      // From 1 to 3 seconds on 400 pixels, second 1.5 lands at 0.5 / 2 * 400 = 100. The tiny
      // minimum keeps a clip of no length from dividing by zero.
      const xOf = (second: number) => ((second - start) / Math.max(end - start, 1e-9)) * width;
      if (stretch) {
        // Lays the background at 70 % over both sides of the stretch. The alpha must be 1 again
        // before the marks are drawn, or they would be faint too.
        context.globalAlpha = 0.7;
        context.fillStyle = palette.bg;
        context.fillRect(0, 0, xOf(stretch[0]), height);
        context.fillRect(xOf(stretch[1]), 0, width - xOf(stretch[1]), height);
        context.globalAlpha = 1;
      }
      for (const { at, kind, on } of marks) {
        // Ends at `width - 2`, so that a selected mark, two pixels wide, is still whole at the
        // right edge.
        const x = clamp(Math.round(xOf(at)), 0, width - 2);
        context.fillStyle = on || kind === 'loop' ? palette.accent : palette.text;
        context.fillRect(x, 0, on ? 2 : 1, height);
        // A handle of seven pixels, centred on the line. Those of loop marks sit at the bottom and
        // the others at the top, so two at the same second do not hide each other.
        context.fillRect(x - 3, kind === 'loop' ? height - 7 : 0, 7, 7);
      }
    },
    [geometry, marks, stretch?.[0], stretch?.[1], project.version],
  );
  // The way back from `xOf`, held within the clip: a pointer beyond the canvas gives `start` or
  // `end`.
  const secondAt = (clientX: number) => {
    const { left, width } = ref.current!.getBoundingClientRect();
    return start + clamp((clientX - left) / width, 0, 1) * (end - start);
  };
  const near = (clientX: number) => {
    const { width } = ref.current!.getBoundingClientRect();
    // Measured in pixels, so the reach feels the same for short and long clips.
    const way = (mark: WaveMark) => (Math.abs(mark.at - secondAt(clientX)) / Math.max(end - start, 1e-9)) * width;
    const [mark] = marks.filter((one) => way(one) <= REACH).sort((a, b) => way(a) - way(b));
    return mark?.id ?? null;
  };
  // Each move changes the marks that the next one starts from.
  const latest = useRef(props);
  latest.current = props;
  const onPointerDown = ({ nativeEvent, currentTarget }: PointerEvent) => {
    if (nativeEvent.button !== 0) return;
    const id = near(nativeEvent.clientX);
    // Comes before the check of `disabled`, so marks can be selected where they cannot be moved. A
    // press beside all marks reports null.
    onPress?.(id);
    if (disabled || id === null) return;
    followDrag(nativeEvent, {
      element: currentTarget,
      axis: 'x',
      // The id stays that of the pressed mark, while `onMove` is taken from the newest render.
      move: ({ clientX }) => latest.current.onMove?.(id, secondAt(clientX)),
      cancel: onGrab?.(),
    });
  };
  return (
    <div className="mu-wave">
      <canvas
        ref={ref}
        role="img"
        aria-label={label}
        onPointerDown={onPointerDown}
        onDoubleClick={({ clientX }) => {
          // Near a mark a double click adds nothing, as it is a press on that mark.
          if (!disabled && near(clientX) === null) onDouble?.(secondAt(clientX));
        }}
      />
      <PaletteProbes />
    </div>
  );
}
