/*
 * Works on the DOM of markdown that is already rendered, in three passes: videos, picture captions
 * and candidate file names. Each pass resolves its path against the project root and passes over
 * what lies outside it. The caller may hand in the same `videos` map for every redraw, which lets
 * a player survive the replacement of the markup around it. File names become links at once if a
 * recent check found them, otherwise after a check once they are visible.
 */
import { decodeWholeAddress } from '@lumivane/core/text';
import { resolveInRoot } from '../paths.ts';
import { serveProject } from '../place.ts';
import { whenVisible } from '../visibility.ts';
import { fileExistsCached, isKnownFile, projectFileUrl } from './project-files.ts';

/**
 * `querySelectorAll` looks only at descendants, so an element that matches by itself has to be
 * added.
 */
const marked = (elements: Element[], selector: string): HTMLElement[] =>
  elements.flatMap((element) => [
    ...(element.matches(selector) ? [element as HTMLElement] : []),
    ...element.querySelectorAll<HTMLElement>(selector),
  ]);

function createPlayer(source: string, root: string): HTMLVideoElement {
  const video = document.createElement('video');
  Object.assign(video, { controls: true, preload: 'metadata', playsInline: true });
  // The source is set only after the project is served, since a request made earlier could fail
  // and set off `onerror`.
  void serveProject(root).then(() => video.setAttribute('src', source));
  return video;
}

function makeLink(element: HTMLElement, className: string): void {
  element.classList.add(className);
  element.setAttribute('role', 'link');
  element.tabIndex = 0;
}

/** Puts players into freshly rendered markdown, and makes links of the file names that the project really holds. */
export function enhanceChatMarkdown(
  elements: Element[],
  root: string | undefined,
  videos = new Map<string, HTMLVideoElement>(),
): void {
  if (!root) return;
  const used = new Set<string>();
  for (const place of marked(elements, '.md-video[data-video]')) {
    const path = resolveInRoot(root, place.dataset.video!);
    const source = path && projectFileUrl(path);
    if (!source) {
      // A path inside the project without an address counts as missing; one outside the project is
      // left as it was written.
      if (path) place.classList.add('missing');
      continue;
    }
    // A player can stand in one place only. If `a.mp4` occurs twice, the first place takes the
    // kept player, the second gets a new one, and the map goes on holding the first.
    const known = used.has(source) ? undefined : videos.get(source);
    const video = known && !known.isConnected ? known : createPlayer(source, root);
    if (!used.has(source)) videos.set(source, video);
    used.add(source);
    // Kept so that the error handler can put the original content back in place of the player.
    const caption = [...place.childNodes];
    video.onerror = () => {
      // Forgotten, so that the next redraw makes a new player instead of reusing the failed one.
      videos.delete(source);
      place.replaceChildren(...caption);
      place.classList.replace('available', 'missing');
    };
    place.replaceChildren(video);
    place.classList.add('available');
  }

  for (const caption of marked(elements, '.md-orig[data-path]')) {
    // The query and fragment go, so `shot.png?raw=1` is looked up as `shot.png`.
    caption.dataset.path = decodeWholeAddress(caption.dataset.path!).split(/[?#]/, 1)[0];
    if (resolveInRoot(root, caption.dataset.path!)) makeLink(caption, 'available');
  }

  for (const name of marked(elements, '.md-fcand[data-path]')) {
    const path = resolveInRoot(root, name.dataset.path!);
    if (!path) continue;
    if (isKnownFile(path)) makeLink(name, 'file');
    else
      whenVisible(name, async () => {
        await serveProject(root);
        if (await fileExistsCached(path)) makeLink(name, 'file');
      });
  }
}
