/*
 * Puts the page script into the http and https frames of a session and carries messages between
 * those frames and the window that shows the guest. Each document gets a number when its script is
 * handed out; the number goes along with what the frame says, and an order that names it goes back
 * to that frame alone. The last configure order is kept per guest, so that frames loaded later
 * start with it. Pictures take a separate path, out of what the page has already loaded.
 */
import { readFile } from 'node:fs/promises';
import type { PageOrder } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Guest, GuestFrame, GuestSession } from '@lumivane/runtime/guests';
import { sendTo } from '../channels/index.ts';
import { viewOf } from '../guests/index.ts';

const LONGEST_MESSAGE = 2_000_000;
const MOST_FRAMES = 200;

interface Scripted {
  /** By a number that no other document gets. */
  frames: Map<number, GuestFrame>;
  configured?: PageOrder;
}

const guests = new WeakMap<Guest, Scripted>();
const numbers = new WeakMap<GuestFrame, number>();
let count = 0;

function scripted(guest: Guest): Scripted {
  if (!guests.has(guest)) guests.set(guest, { frames: new Map() });
  return guests.get(guest)!;
}

/**
 * Turns an order into code with one call per entry: an entry `pause` with the value true becomes
 * `__jxTr["pause"]?.(true);`. The optional call skips names that the script does not define.
 */
const callOf = (order: PageOrder): string =>
  Object.entries(order)
    .map(([name, value]) => `__jxTr[${JSON.stringify(name)}]?.(${JSON.stringify(value)});`)
    .join('');

function note(frame: GuestFrame): Scripted {
  const own = scripted(frame.guest);
  // A new main document makes the old page's frames obsolete. Clearing also puts the main frame
  // first in the map, which the eviction below counts on.
  if (frame.isMain) own.frames.clear();
  // Advertising frames come and go all day; the first entry is the main frame.
  if (own.frames.size >= MOST_FRAMES) own.frames.delete([...own.frames.keys()][1]!);
  own.frames.set(++count, frame);
  numbers.set(frame, count);
  return own;
}

function hear(text: string, frame: GuestFrame): void {
  // The length is tested before parsing, so an oversized text costs no parse; it leaves `false`
  // here, which is dropped below.
  const message = text.length <= LONGEST_MESSAGE && parseJson(text);
  const view = viewOf(frame.guest.id);
  if (!view || !isRecord(message)) return;
  // A subframe gets only its `items` through, marked with `sub`; whatever else it sends is left
  // out.
  const allowed = frame.isMain ? message : { items: message.items, sub: true };
  sendTo(view.window, 'pageScript:message', frame.guest.id, allowed, numbers.get(frame)!);
}

/** The script runs in a world of its own, so that no page can ask in its name or hear the answers. */
export async function inject(session: GuestSession): Promise<void> {
  const script = await readFile(new URL('../../../dist/page-script.js', import.meta.url), 'utf8');
  session.addScript({
    world: 'page-script',
    source(frame) {
      if (!/^https?:/.test(frame.url)) return null;
      const { configured } = note(frame);
      // The line break and semicolon end the script's last line, even if that is a comment, before
      // the configure call follows.
      return `${script}\n;${configured ? callOf(configured) : ''}`;
    },
    onMessage: hear,
  });
}

export function tell(guest: Guest, order: PageOrder, asker?: number): void {
  const own = scripted(guest);
  if ('configure' in order) own.configured = order;
  const toAll = 'configure' in order || 'pause' in order;
  // Configure and pause go to every noted frame. Other orders go to the asker, or to the main
  // frame when there is none; numbers start at 1, so 0 never names a frame. An asker that has left
  // the map gets nothing. A failing frame is ignored and does not keep the order from the others.
  for (const [number, frame] of own.frames)
    if (toAll || (asker ? number === asker : frame.isMain)) frame.evaluate(callOf(order)).catch(() => {});
}

interface ResourceTree {
  frame: { id: string };
  resources: { url: string; type: string; mimeType: string }[];
  childFrames?: ResourceTree[];
}

const resourcesOf = ({
  frame,
  resources,
  childFrames = [],
}: ResourceTree): ({ frameId: string } & ResourceTree['resources'][0])[] => [
  ...resources.map((resource) => ({ ...resource, frameId: frame.id })),
  ...childFrames.flatMap(resourcesOf),
];

/** From the page's own memory: asking the site again would lack its cookies, and let a page choose what we fetch. */
export async function loadedPicture(guest: Guest | undefined, url: string): Promise<string> {
  const tree = await guest?.send('Page.getResourceTree');
  // Only an exact address among the loaded images counts. A frame's own resources come before
  // those of its children, and the first match wins.
  const found = tree && resourcesOf(tree.frameTree).find((each) => each.type === 'Image' && each.url === url);
  if (!guest || !found) throw new Error(tx('图片无法读取'));
  const { content, base64Encoded } = await guest.send('Page.getResourceContent', { frameId: found.frameId, url });
  // The type becomes part of the data URL, so only a plain one is taken over: `image/svg+xml`
  // stays, while one with parameters after a semicolon becomes `image/png`.
  const type = /^image\/[\w.+-]+$/.test(found.mimeType) ? found.mimeType : 'image/png';
  return `data:${type};base64,${base64Encoded ? content : Buffer.from(content).toString('base64')}`;
}
