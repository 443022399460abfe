/*
 * Draws a strip's live spectrum on a canvas, below selects for the strip and the resolution. The
 * picture bypasses React: bins from the project become column levels in a closure, and the painter
 * is told to draw again. The settings live in the `useSpectrumView` store, and an effect sends
 * them to the engine whenever they change while the panel is on and the session ready. Mounting
 * turns the store's `on` flag on; unmounting turns it off and ends the measuring.
 */
import './spectrum.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef } from 'react';
import { createPainter, createPaletteSource, PaletteProbes } from '../canvas/index.ts';
import { useStripList } from '../mixer/model/index.ts';
import { useMissingCapability, useMusicSession } from '../session/index.ts';
import { clamp } from '../state/index.ts';
import {
  FLOOR_DB,
  onSpectrumCleared,
  positionOfHz,
  setSpectrumOn,
  spectrumColumns,
  useSpectrumView,
} from './spectrum.ts';

const SIZES = [1024, 2048, 4096, 8192, 16_384];
const MARKS_HZ = [50, 100, 200, 500, 1000, 2000, 5000, 10_000];
const MARKS_DB = [-20, -40, -60, -80];
/**
 * Bars are this wide, and the painter's width divided by it gives the number of levels: 600 pixels
 * make 300 columns.
 */
const COLUMN_PX = 2;
/** What falls does so slowly enough to be read. */
const FALL_DB = 2.5;

/**
 * 500 stays "500", 2000 becomes "2k".
 */
const hzText = (hz: number) => (hz >= 1000 ? `${hz / 1000}k` : String(hz));

function useSpectrumCanvas(project: ProjectClient) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const element = canvas.current!;
    const root = element.parentElement!;
    const palette = createPaletteSource(root);
    // Kept outside of React state, so that new levels cause no render. An empty array draws just
    // the background and the marks.
    let levels: Float32Array = new Float32Array(0);
    const painter = createPainter(element, 'spectrum', ({ context, width, height }) => {
      const { bg, gridBeat, text, accent, font } = palette.get();
      // 0 dB lies at the top and FLOOR_DB at the bottom: -40 gives 0.4 of the height. Levels
      // beyond either end are clamped.
      const yOf = (db: number) => (clamp(db, FLOOR_DB, 0) / FLOOR_DB) * height;
      context.fillStyle = bg;
      context.fillRect(0, 0, width, height);
      context.globalAlpha = 0.6;
      context.fillStyle = accent;
      for (const [column, db] of levels.entries()) {
        const y = yOf(db);
        context.fillRect(column * COLUMN_PX, y, COLUMN_PX, height - y);
      }
      context.globalAlpha = 1;
      context.font = `10px ${font}`;
      // Leaves the fill colour at `text`, which the label drawn right after each line relies on.
      const line = (x: number, y: number, along: 'x' | 'y') => {
        context.fillStyle = gridBeat;
        context.fillRect(x, y, along === 'x' ? width : 1, along === 'x' ? 1 : height);
        context.fillStyle = text;
      };
      for (const hz of MARKS_HZ) {
        const x = Math.round(positionOfHz(hz) * width);
        line(x, 0, 'y');
        context.fillText(hzText(hz), x + 3, height - 4);
      }
      for (const db of MARKS_DB) {
        const y = Math.round(yOf(db));
        line(0, y, 'x');
        context.fillText(String(db), 3, y - 3);
      }
    });
    // Follows the parent's size and not the canvas's own, which the painter sets.
    const observer = new ResizeObserver(() => painter.resize(root.clientWidth, root.clientHeight));
    observer.observe(root);
    const ends = [
      palette.subscribe(painter.invalidate),
      onSpectrumCleared(() => {
        levels = new Float32Array(0);
        painter.invalidate();
      }),
      project.onSpectrum(({ sampleRate, fftSize }, bins) => {
        const before = levels;
        levels = spectrumColumns(bins, sampleRate, fftSize, painter.width / COLUMN_PX);
        // Rises show at once, falls by at most FALL_DB a picture: from -20 to -60 the next picture
        // shows -22.5. After a change of width the columns stand for other frequencies, so the old
        // levels are left out.
        if (before.length === levels.length)
          levels = levels.map((level, column) => Math.max(level, before[column] - FALL_DB));
        painter.invalidate();
      }),
    ];
    return () => {
      // Subscriptions end before the painter is disposed, so none of them can reach it afterwards.
      for (const end of ends) end();
      observer.disconnect();
      palette.dispose();
      painter.dispose();
    };
  }, [project]);
  return canvas;
}

/** How strong each frequency of a strip is while it sounds. */
export function SpectrumPanel({ project }: { project: ProjectClient }) {
  const canvas = useSpectrumCanvas(project);
  const { strip, fftSize, on, error } = useSpectrumView();
  // Strips styled `bfolder` aren't offered.
  const strips = useStripList(project).filter(({ style }) => style !== 'bfolder');
  const missing = useMissingCapability('spectrum');
  const ready = useMusicSession((session) => session.conn === 'ready');
  // Asked for again with other settings, and when the engine has started anew.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the settings are read from the store
  useEffect(() => {
    // Waits for the session; when `ready` turns true the effect runs again and sends the request
    // then.
    if (!on || !ready || missing) return;
    void setSpectrumOn(project, true);
  }, [project, on, ready, missing, strip, fftSize]);
  // Setting `on` makes the effect above run again, and that one sends the request. A failed start
  // sets `on` back to false, which brings up the retry button.
  useEffect(() => {
    useSpectrumView.setState({ on: true });
    return () => {
      // Comes before the request to stop, so the store already says off while that request runs.
      useSpectrumView.setState({ on: false });
      void setSpectrumOn(project, false);
    };
  }, [project]);
  return (
    <div className="mu-spectrum">
      <div className="mu-mx-bar-top" role="toolbar" aria-label={tx('频谱')}>
        <select
          className="mu-mx-out"
          aria-label={tx('看哪一条')}
          value={strip}
          onChange={({ target: { value } }) => useSpectrumView.setState({ strip: value })}
        >
          {strips.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        <select
          className="mu-mx-out"
          aria-label={tx('分辨率')}
          title={tx('分辨率')}
          value={fftSize}
          onChange={({ target: { value } }) => useSpectrumView.setState({ fftSize: Number(value) })}
        >
          {SIZES.map((size) => (
            <option key={size} value={size}>
              {size}
            </option>
          ))}
        </select>
        {(missing ?? error) && <span className="mu-mx-note">{missing ?? error}</span>}
        {error && !on && (
          <button type="button" className="btn s sm" onClick={() => useSpectrumView.setState({ on: true })}>
            {tx('重试')}
          </button>
        )}
      </div>
      <div className="mu-spectrum-view">
        <canvas ref={canvas} role="img" aria-label={tx('频谱')} />
        <PaletteProbes />
      </div>
    </div>
  );
}
