/*
 * Draws translated subtitles over the video that is playing. Time updates choose the video and
 * call `show`, which collects the current lines, asks for those missing from `known` and draws
 * what is there already. When an answer arrives, `ask` stores it and calls `show` again.
 */
import type { PageTranslating } from '@lumivane/core/channels';
import { isInTargetLanguage } from '../../text/paragraphs/index.ts';
import { onTrusted, translate } from './requests.ts';

/** Where the common players draw their own subtitles. */
const CAPTIONS =
  '.ytp-caption-segment, .vjs-text-track-cue, .plyr__caption, .jw-text-track-cue, .vp-captions, ' +
  '.shaka-text-container, .mejs__captions-text, .bili-subtitle-x-subtitle-panel-text';
const LINES_AHEAD = 12;
/** What one request may hold; a line beyond it would never be answered. */
const MOST_LINES = 20;
const LONGEST_LINE = 500;
const NARROWEST_VIDEO = 200;

const lineOf = (text: string): string => text.replace(/\s+/g, ' ').trim().slice(0, LONGEST_LINE);
const cueText = (cue: TextTrackCue): string => (cue instanceof VTTCue ? lineOf(cue.getCueAsHTML().textContent) : '');

/** The lines on screen, those that follow, and where the original's upper edge is. */
function linesOf(video: HTMLVideoElement, box: DOMRect): { now: string[]; next: string[]; top: number } {
  // A caption counts if its upper left corner lies within the video, which leaves out captions
  // drawn elsewhere on the page.
  const drawn = [...document.querySelectorAll<HTMLElement>(CAPTIONS)].filter((caption) => {
    const { left, top, height } = caption.getBoundingClientRect();
    return height > 0 && left >= box.left && left < box.right && top >= box.top && top < box.bottom;
  });
  if (drawn.length > 0) {
    const top = Math.min(...drawn.map((caption) => caption.getBoundingClientRect().top));
    return { now: [lineOf(drawn.map(({ textContent }) => textContent).join(' '))], next: [], top };
  }
  const track = [...video.textTracks].find(({ kind, mode }) => mode === 'showing' && /subtitles|captions/.test(kind));
  const active = [...(track?.activeCues ?? [])];
  const next = [...(track?.cues ?? [])].filter(({ startTime }) => startTime > video.currentTime).slice(0, LINES_AHEAD);
  const rows = active.reduce((sum, cue) => sum + ((cue as VTTCue).text?.split('\n').length ?? 0), 0);
  // Estimates where the browser's own subtitles begin. With a bottom of 600, a height of 500, no
  // controls and two rows, that is 600 - 8 - 65 = 527.
  const top = box.bottom - (video.controls ? 72 : 8) - rows * 0.065 * box.height;
  return { now: active.map(cueText), next: next.map(cueText), top };
}

/** Shows translations above the subtitles of a playing video. The result ends that. */
export function followSubtitles(lang: string, look: NonNullable<PageTranslating['subtitles']>): () => void {
  const listening = new AbortController();
  // Null means that a line was answered without a text: it isn't asked for again, and nothing is
  // drawn for it.
  const known = new Map<string, string | null>();
  const host = Object.assign(document.createElement('jx-tr'), { popover: 'manual' });
  const text = host.attachShadow({ mode: 'closed' }).appendChild(document.createElement('div'));
  let playing: HTMLVideoElement | undefined;
  let isAsking = false;
  let watch: ReturnType<typeof setTimeout> | undefined;

  async function ask(lines: string[]): Promise<void> {
    // While this is set, `show` goes on drawing but sends no second request.
    isAsking = true;
    const results = await translate(
      lines.map((line) => ({ id: line, text: line })),
      { sub: true },
    );
    for (const { id, text } of results) known.set(id, text);
    isAsking = false;
    show();
  }

  function draw(words: string, box: DOMRect, top: number): void {
    // A video 720 high gives 32.4px at a `font` of 100. The minimum of 13 applies before the
    // scaling, so a smaller `font` can still go below it.
    const size = Math.max(13, box.height * 0.045) * (look.font / 100);
    const padding = (0.25 * look.box) / 100;
    text.textContent = words;
    text.style.cssText = `padding: ${padding}em ${2 * padding}em; border-radius: 0.3em; color: #fff; background: #000b;
      font: ${size}px/1.35 ${look.face}; text-align: center`;
    // A `box` of 100 allows 80% of the video's width, and from 120 on the limit stays at 96%.
    host.style.cssText = `all: initial; position: fixed; left: ${box.left + box.width / 2}px; top: ${top - 4}px;
      translate: -50% -100%; width: max-content; max-width: ${box.width * Math.min(0.96, 0.008 * look.box)}px;
      pointer-events: none`;
    if (host.isConnected) return;
    // Only the top layer lies above a video that fills the screen.
    document.documentElement.append(host);
    host.showPopover();
  }

  function show(): void {
    const box = playing?.getBoundingClientRect();
    const isSeen = box && box.width >= NARROWEST_VIDEO && box.bottom > 0 && box.top < innerHeight && !document.hidden;
    if (!playing || !isSeen || listening.signal.aborted) return void host.remove();
    const { now, next, top } = linesOf(playing, box);
    const isWanted = (line: string) => !known.has(line) && !isInTargetLanguage(line, lang);
    // Only a missing line among the current ones or the next three sets off a request, but that
    // request then takes along the other missing lines ahead, without duplicates.
    if (!isAsking && [...now, ...next.slice(0, 3)].some(isWanted))
      void ask([...new Set([...now, ...next].filter(isWanted))].slice(0, MOST_LINES));
    const words = now.flatMap((line) => known.get(line) ?? []).join(' ');
    if (!words) return void host.remove();
    draw(words, box, top);
    // A video that is taken out of the page says nothing more.
    clearTimeout(watch);
    watch = setTimeout(show, 1000);
  }

  function played({ target }: Event): void {
    // A video that nobody has started, such as an advertisement, is not worth a request.
    if (!(target instanceof HTMLVideoElement) || !navigator.userActivation.hasBeenActive) return;
    // A narrower video doesn't take over while a wider one is still playing.
    if (playing !== target && playing?.paused === false && playing.offsetWidth > target.offsetWidth) return;
    playing = target;
    show();
  }

  onTrusted('timeupdate', played, listening.signal);
  // The host is placed in window coordinates, so scrolling has to draw it anew.
  onTrusted('scroll', show, listening.signal);
  // An element that goes full screen enters the top layer above the host. Taking the host out
  // makes the next `draw` show it again, on top.
  document.addEventListener('fullscreenchange', () => host.remove(), { signal: listening.signal });
  return () => {
    // An answer still under way ends in `show`, which sees the aborted signal and draws nothing.
    listening.abort();
    host.remove();
  };
}
