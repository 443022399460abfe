/*
 * Puts the player together: one media element on a stage, with the timeline and the bar below it.
 * The element is kept in state, and the hooks for playback, excerpts, resuming and jumps all work
 * on it; what they return flows down to the controls as props. One `actions` object serves the
 * keyboard, clicks on the picture and the bar alike. A failed load passes through the `attempt`
 * counter, which asks for the address again before an error is shown.
 */
import { tx } from '@lumivane/core/i18n';
import { stemOf } from '@lumivane/core/media';
import { AudioLines, FileWarning } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { Toast } from '../../frame/app/index.ts';
import { hasOpenLayer } from '../../kit/controls/index.ts';
import { type ReaderProps, useSplitStore } from '../reading/index.ts';
import { ControlBar } from './ControlBar.tsx';
import { useExcerpts } from './excerpt.ts';
import { type MediaActions, onMediaKey } from './keys.ts';
import { seek, togglePlay, useJumps, useMediaAddress, usePlayback, useResume } from './playback.ts';
import { SubtitleCaption } from './subtitles/SubtitleCaption.tsx';
import { SubtitleMenu } from './subtitles/SubtitleMenu.tsx';
import { addSubtitleFiles, useSubtitleTracks } from './subtitles/tracks.ts';
import { Timeline } from './Timeline.tsx';
import { useFullscreen } from './use-fullscreen.ts';
import './media.css';

/** The player has the keys while the focus is in it, on the row that opened it, or nowhere. */
function useKeys(player: RefObject<HTMLElement | null>, pane: string | undefined, actions: MediaActions): void {
  const latest = useRef(actions);
  // `actions` is a new object on each render. Going through the ref lets the one listener on the
  // document call the newest without being removed and added again every time.
  latest.current = actions;
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const { target } = event;
      // The listener hears keys from the whole document, so a player that isn't displayed has to
      // drop out here. Keys pressed in a menu are left to the menu.
      if (!(target instanceof Element) || !player.current?.checkVisibility() || target.closest('.menu')) return;
      // A player without a pane counts as the focused one.
      const isFocusedPane = pane === undefined || useSplitStore.getState().focus === pane;
      const isIdle = isFocusedPane && !hasOpenLayer() && target.matches('body, .source-open[aria-current]');
      // Focus inside the player is enough by itself, even when another pane is the focused one;
      // the idle case also needs this pane to be focused and no layer to be open.
      if (isIdle || player.current.contains(target)) onMediaKey(event, latest.current);
    };
    document.addEventListener('keydown', onKey);
    return () => document.removeEventListener('keydown', onKey);
  }, [player, pane]);
}

/** How high a picture of this shape shows on the stage. */
function useHeight(element: RefObject<HTMLElement | null>, shape: number): number | undefined {
  const [box, setBox] = useState<DOMRectReadOnly>();
  useEffect(() => {
    const watching = new ResizeObserver(([entry]) => setBox(entry?.contentRect));
    if (element.current) watching.observe(element.current);
    return () => watching.disconnect();
  }, [element]);
  // `shape` is height divided by width, with 0.75 standing in while it is 0. On a stage 800 wide
  // and 600 high, a shape of 0.5625 gives 450; if the stage is only 400 high, the height limits it
  // to 400. Before the first measurement the result is undefined.
  return box && Math.min(box.height, box.width * (shape || 0.75));
}

/** Plays a film or a sound. A `bare` player belongs to no library: it starts at once, and makes no cards. */
export default function MediaPlayer({ set, source, pane, bare }: ReaderProps & { bare?: boolean }) {
  const { path, name, folder, kind } = source;
  const player = useRef<HTMLElement>(null);
  // State rather than a ref, so that the hooks below run again once the element exists, or when a
  // change of `kind` swaps video for audio.
  const [media, setMedia] = useState<HTMLMediaElement | null>(null);
  const [attempt, setAttempt] = useState(0);
  const address = useMediaAddress(set, path, attempt);
  const playback = usePlayback(media);
  const subtitles = useSubtitleTracks(set, path, name);
  // Called for a bare player too, since hooks can't be conditional; its results are held back from
  // the keys and the bar further down.
  const excerpts = useExcerpts(set, source, media, subtitles.chosen?.cues);
  const fullscreen = useFullscreen(player);
  const { ready, shape, time, duration } = playback;
  // A file of kind video can still have no picture; then its name stands on the stage as it does
  // for a sound.
  const hasPicture = shape > 0;
  const stage = useRef<HTMLDivElement>(null);
  const height = useHeight(stage, shape);
  // An action that is left out turns off its key as well, and without `fullscreen` the bar shows
  // no button for it.
  const actions: MediaActions = {
    toggle: () => togglePlay(media),
    // Starts from the element's position at the press, not from the time of the last render.
    skip: (seconds) => seek(media, (media?.currentTime ?? 0) + seconds),
    ...(ready && !bare && { excerpt: excerpts.moment }),
    ...(kind === 'video' && { fullscreen: fullscreen.toggle }),
  };
  useKeys(player, pane, actions);
  useResume(media, set, path);
  useJumps(media, ready, set, path);

  const add = async () => {
    // When nothing was added, the present choice of track stays.
    const added = await addSubtitleFiles(set, name, folder);
    if (added) subtitles.choose(added);
  };
  const Media = kind === 'video' ? 'video' : 'audio';
  const full = fullscreen.state !== 'off';
  // A stream can break off as it starts, so the first failure is tried again unasked.
  const triesAgain = playback.failed && attempt === 0;
  // Runs once at most for a mounted player: `attempt` goes from 0 to 1 and never returns to 0, so
  // a second failure shows the message, whose button counts on to 2.
  useEffect(() => {
    if (triesAgain) setAttempt(1);
  }, [triesAgain]);
  // A null address shows the message at once, without the silent second try. An undefined one is
  // no failure; the element just has no `src` yet.
  const failed = (playback.failed && !triesAgain) || address === null;
  return (
    <section ref={player} className={full ? 'media-player full' : 'media-player'} aria-label={name} tabIndex={-1}>
      <div ref={stage} className={hasPicture && !failed ? 'media-stage picture' : 'media-stage'}>
        <Media
          ref={setMedia}
          src={address ?? undefined}
          crossOrigin="anonymous"
          preload="metadata"
          autoPlay={bare}
          playsInline
          onClick={actions.toggle}
          onDoubleClick={actions.fullscreen}
        />
        {failed && (
          <div className="empty" role="alert">
            <FileWarning size={32} strokeWidth={1.4} aria-hidden />
            <strong>{tx('这个文件放不出来')}</strong>
            <p>{tx('它可能是空的、不完整、不是音频或视频，或者用了这里不支持的编码。')}</p>
            <button type="button" className="btn s" onClick={() => setAttempt(attempt + 1)}>
              {tx('重试')}
            </button>
          </div>
        )}
        {ready && !hasPicture && (
          <div className="empty">
            <AudioLines size={44} strokeWidth={1.3} aria-hidden />
            <strong>{stemOf(name)}</strong>
            {kind === 'video' && <p>{tx('只能放声音：它没有画面，或者画面用了这里不支持的编码。')}</p>}
          </div>
        )}
        <div className="media-frame" style={{ height }}>
          {ready && <SubtitleCaption track={subtitles.chosen} time={time} height={height} />}
        </div>
      </div>
      <div className="media-controls">
        <Timeline set={set} path={path} media={media} time={time} duration={duration} from={excerpts.from} />
        <ControlBar
          media={media}
          playback={playback}
          actions={actions}
          full={full}
          excerpts={bare ? undefined : excerpts}
          subtitles={bare ? undefined : (compact) => <SubtitleMenu {...subtitles} add={add} compact={compact} />}
        />
      </div>
      {full && <Toast />}
    </section>
  );
}
