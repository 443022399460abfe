/*
 * Draws the row of buttons under the picture and keeps no playback state of its own. What it shows
 * comes from `playback`; presses go out through `actions` and `excerpts`, while speed, mute and
 * volume are written straight to the media element. The bar's own element is measured for
 * overflow, and the resulting set of names decides which controls, or parts of them, are left out
 * of the render.
 */
import { tx } from '@lumivane/core/i18n';
import { formatClock } from '@lumivane/core/media';
import {
  BookmarkPlus,
  Maximize,
  Minimize,
  Pause,
  Play,
  RotateCcw,
  RotateCw,
  Scissors,
  Volume2,
  VolumeX,
} from 'lucide-react';
import { type ReactNode, type RefObject, useRef } from 'react';
import { IconButton, RangeSlider } from '../../kit/controls/index.ts';
import { useToolOverflow } from '../reading-tools/index.ts';
import { BarMenu } from './BarMenu.tsx';
import type { Excerpting } from './excerpt.ts';
import type { MediaActions } from './keys.ts';
import type { Playback } from './playback.ts';

const RATES = [0.5, 0.75, 1, 1.25, 1.5, 1.75, 2, 3];
/**
 * Each id has to match a string given to `hidden.has` below, or that control would never give way.
 * Two of them name parts: `labels` takes the words off the excerpt button and makes the subtitle
 * control compact, and `duration` drops only the total after the time. Play, the excerpt button,
 * subtitles and fullscreen have no id here, so they stay in a narrow bar.
 */
const GIVING_WAY = ['volume', 'skip', 'labels', 'duration', 'mute', 'stretch', 'speed', 'time'].map((id) => ({ id }));

/** The names of the controls that have no room in the bar. */
const useBarOverflow = (bar: RefObject<HTMLElement | null>): Set<string> => useToolOverflow(bar, GIVING_WAY);

interface ControlBarProps {
  media: HTMLMediaElement | null;
  playback: Playback;
  actions: MediaActions;
  full: boolean;
  excerpts?: Excerpting;
  /**
   * Called during render, with true once the labels have given way, so the bar needs to know
   * nothing of tracks.
   */
  subtitles?: (compact: boolean) => ReactNode;
}

export function ControlBar({ media, playback, actions, full, excerpts, subtitles }: ControlBarProps) {
  const bar = useRef<HTMLDivElement>(null);
  const hidden = useBarOverflow(bar);
  const { ready, playing, time, duration, rate, volume, muted } = playback;
  // Assigning to the element runs its own setters, so several properties can change in one call.
  // Without an element nothing happens.
  const change = (fields: Partial<HTMLMediaElement>) => void (media && Object.assign(media, fields));
  // A rate that isn't in the list, such as 1.1, leaves each item unchecked, though the button
  // still shows it and is lit because it differs from 1.
  const rates = RATES.map((each) => ({
    id: String(each),
    label: `${each}×`,
    radio: true,
    checked: each === rate,
    // The browser sets `playbackRate` back to the default rate when the element loads a source
    // anew, so both are set to keep the chosen speed.
    run: () => change({ playbackRate: each, defaultPlaybackRate: each }),
  }));
  // Compared with undefined because a stretch may begin at second 0, which is falsy.
  const marking = excerpts?.from !== undefined;
  return (
    <div ref={bar} className="media-bar">
      <IconButton label={playing ? tx('暂停（空格）') : tx('播放（空格）')} disabled={!ready} onClick={actions.toggle}>
        {playing ? (
          <Pause size={18} fill="currentColor" aria-hidden />
        ) : (
          <Play size={18} fill="currentColor" aria-hidden />
        )}
      </IconButton>
      {!hidden.has('skip') && (
        <>
          <IconButton label={tx('后退 5 秒（J）')} disabled={!ready} onClick={() => actions.skip(-5)}>
            <RotateCcw size={16} aria-hidden />
          </IconButton>
          <IconButton label={tx('前进 5 秒（L）')} disabled={!ready} onClick={() => actions.skip(5)}>
            <RotateCw size={16} aria-hidden />
          </IconButton>
        </>
      )}
      {!hidden.has('time') && (
        <span className="media-time">
          {formatClock(time)}
          {!hidden.has('duration') && ` / ${formatClock(duration)}`}
        </span>
      )}
      <span className="media-spacer" />
      {excerpts && (
        <button
          type="button"
          className="media-button"
          title={tx('摘录此刻（M）')}
          aria-label={tx('摘录此刻（M）')}
          aria-busy={excerpts.busy}
          disabled={!ready}
          onClick={excerpts.moment}
        >
          <BookmarkPlus size={17} aria-hidden />
          {!hidden.has('labels') && <span>{tx('摘录')}</span>}
        </button>
      )}
      {excerpts && !hidden.has('stretch') && (
        <IconButton
          label={marking ? tx('摘录到这里') : tx('从这里开始摘录一段')}
          pressed={marking}
          disabled={!ready}
          onClick={excerpts.stretch}
        >
          <Scissors size={16} aria-hidden />
        </IconButton>
      )}
      {subtitles?.(hidden.has('labels'))}
      {!hidden.has('speed') && (
        <BarMenu title={tx('播放速度')} active={rate !== 1} items={rates}>
          {rate}×
        </BarMenu>
      )}
      {!hidden.has('mute') && (
        <IconButton label={tx('静音')} pressed={muted} onClick={() => change({ muted: !muted })}>
          {muted || volume === 0 ? <VolumeX size={17} aria-hidden /> : <Volume2 size={17} aria-hidden />}
        </IconButton>
      )}
      {!hidden.has('volume') && (
        <RangeSlider
          className="media-volume"
          aria-label={tx('音量')}
          min={0}
          max={1}
          step={0.05}
          value={muted ? 0 : volume}
          onChange={(value) => change({ volume: value, muted: false })}
        />
      )}
      {actions.fullscreen && (
        <IconButton label={full ? tx('退出全屏（F）') : tx('全屏（F）')} onClick={actions.fullscreen}>
          {full ? <Minimize size={16} aria-hidden /> : <Maximize size={16} aria-hidden />}
        </IconButton>
      )}
    </div>
  );
}
