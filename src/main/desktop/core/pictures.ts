/*
 * Takes pictures of windows and screens, scales them to a size that models accept and notes where
 * each one lay and by how much it was scaled. A call to screenshot ends in shootWindow or
 * shootScreen, which both go through capture and fitShot and leave their geometry in the state's
 * shots. The live preview goes another way: it needs no state, runs on the host directly and
 * shares one recent picture between its callers. Both ways write to files with random names in a
 * private directory and remove them afterwards.
 */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type AdDisplay,
  type AdWindow,
  type DesktopImage,
  type DesktopPreview,
  type DesktopShotOpts,
  quoted,
  sameApp,
} from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { privateDir } from '../paths.ts';
import type { CoreDeps, ImageOps, RunOpts } from '../ports.ts';
import type { Context } from './context.ts';
import { type KeyState, sigOf } from './keys.ts';
import { errOf } from './lookups.ts';
import { allowed } from './snapshots.ts';

const MAX_SIDE = 1568;
const MAX_AREA = 1_150_000;
/**
 * In bytes of the encoded picture, before base64 makes it a third longer.
 */
const PNG_LIMIT = 3_200_000;
const DISPLAYS_TTL = 5000;
/** Who watches the work screen at this computer. */
export const LIVE_OWNER = '\u0000live';

/** Works off the main thread, and on every system. */
export const sharpImages: ImageOps = {
  // An unreadable picture has the size zero here, which fitShot turns into an error the user can
  // understand.
  async size(image) {
    const { default: sharp } = await import('sharp');
    return sharp(image)
      .metadata()
      .catch(() => ({ width: 0, height: 0 }));
  },
  // The caller has worked out both sides, so fill gives exactly these even where rounding changed
  // the ratio a little. The clone lets the same pipeline be encoded a second time, as JPEG, if the
  // PNG is too heavy.
  async resize(image, width, height) {
    const { default: sharp } = await import('sharp');
    const fitted = sharp(image).resize(width, height, { fit: 'fill' });
    const png = await fitted.clone().png().toBuffer();
    if (png.length <= PNG_LIMIT) return { data: png, mime: 'image/png' };
    return { data: await fitted.jpeg({ quality: 85 }).toBuffer(), mime: 'image/jpeg' };
  },
};

/**
 * The second argument, a target file, is ignored, since the JPEG is returned in memory. A picture
 * narrower than width is not enlarged, so the size reported is that of the result.
 */
const encodeJpeg: NonNullable<CoreDeps['liveJpeg']> = async (png, _, width) => {
  const { default: sharp } = await import('sharp');
  const picture = sharp(png).resize({ width, withoutEnlargement: true }).jpeg({ quality: 70 });
  const { data, info } = await picture.toBuffer({ resolveWithObject: true });
  return { jpeg: data, w: info.width, h: info.height };
};

/**
 * The factor f is image pixels per point: at 0.5, one pixel covers two points. It is 1 if the
 * width in points is unknown.
 */
interface Fitted extends DesktopImage {
  width: number;
  height: number;
  f: number;
}

/** Brings a picture to one pixel a point, and below what models take. */
async function fitShot(image: Uint8Array, area: Pick<Rect, 'width' | 'height'>, img: ImageOps): Promise<Fitted> {
  const px = await img.size(image);
  if (!px.width || !px.height) throw new Error(mt('截图读不出来', 'The screenshot could not be read'));
  // First down to one pixel a point. A screen of 1920×1080 points captured at 3840×2160 gives 0.5,
  // so w and h are 1920 and 1080. A picture is never enlarged.
  const first = area.width > 0 ? Math.min(1, area.width / px.width) : 1;
  const [w, h] = [px.width * first, px.height * first];
  // The stricter limit wins. For 1920×1080 the side allows 0.817 but the area only 0.745, so the
  // picture becomes 1430×804 and f is 1430 / 1920, about 0.745.
  const second = Math.min(1, MAX_SIDE / Math.max(w, h), Math.sqrt(MAX_AREA / (w * h)));
  // A very flat picture keeps at least one pixel on each side, since zero is no valid size.
  const [width, height] = [w, h].map((side) => Math.max(1, Math.round(side * second))) as [number, number];
  // A picture of the right size goes out byte for byte, unless it is too heavy; then it is encoded
  // again at the same size.
  const isRight = width === px.width && height === px.height && image.length <= PNG_LIMIT;
  const { data, mime } = isRight ? { data: image, mime: 'image/png' } : await img.resize(image, width, height);
  return {
    data: Buffer.from(data).toString('base64'),
    ...{ mime, width, height },
    f: area.width > 0 ? width / area.width : 1,
  };
}

const shotNote = ({ f, width, height }: Fitted) =>
  Math.abs(f - 1) < 0.01
    ? mt('图上 1 个像素就是 1 pt，原点是左上角', 'One pixel in the image is 1 pt; the origin is the top-left corner')
    : mt(
        `图缩成了 ${width}×${height}（原点是左上角）：desktop_pointer 直接用图上的坐标，工具会换算`,
        `The image was scaled to ${width}×${height} (origin at the top-left corner): give desktop_pointer coordinates in the image; the tool converts them`,
      );

/** The banner has the same place as its window, but for what the system adds at the edges. */
const isSameArea = (one: Rect, other: Rect) =>
  (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(one[side] - other[side]) <= 2);

export function createPictures(context: Context) {
  const { deps, paths, settings, keys, host, health, lookups, sessions, place, lease } = context;
  const { img = sharpImages, liveJpeg = encodeJpeg } = deps;
  const shots = () => privateDir(join(paths().dir, 'shots'));
  const newFile = () => join(shots(), randomBytes(8).toString('hex'));

  async function capture(state: KeyState, args: string[], area: Rect, options: RunOpts): Promise<Fitted> {
    const file = `${newFile()}.png`;
    try {
      const answer = await sessions.runIn(state, ['screenshot', ...args, file], { ...options, timeoutMs: 30_000 });
      if (!answer.ok) throw errOf(answer);
      // The picture may also come as base64 text, under data or image, in the answer or one level
      // down. Object() turns a missing level into an empty object, so looking into it does not
      // throw. The first string found is used, and only if no file was written.
      const texts = [answer, answer.data].flatMap((place) => [Object(place).data, Object(place).image]);
      const inline = texts.find((one) => typeof one === 'string') ?? '';
      const bytes = existsSync(file) ? await readFile(file) : Buffer.from(inline, 'base64');
      if (bytes.length === 0) throw new Error(mt('截图没有拿到图片', 'The screenshot returned no image'));
      return await fitShot(bytes, area, img);
    } finally {
      // Runs after failures too; with force, a file that was never written is no error.
      await rm(file, { force: true });
    }
  }

  async function shootWindow(state: KeyState, { app, window_id }: DesktopShotOpts, options: RunOpts) {
    const window = await lookups.windowOf(app, window_id, options.signal);
    // Without bounds the area is zero wide, so fitShot applies only the size limits and leaves f
    // at 1.
    const { id, app_name: owner, pid, title = '', bounds = { x: 0, y: 0, width: 0, height: 0 } } = window;
    // Checks the window's actual owner before capturing, as window_id may lead to another app than
    // the one named.
    await allowed(lookups, owner, pid);
    if (app && window_id && !sameApp(owner, app))
      throw new Error(
        mt(
          `窗口 ${id} 是「${owner}」的，不是「${app}」的：app 写「${owner}」`,
          `Window ${id} belongs to "${owner}", not "${app}": pass app "${owner}"`,
        ),
      );
    const shot = await capture(state, ['--app', owner, '--window-id', id], bounds, options);
    const { x, y, width, height } = bounds;
    // Gives what is needed to get from the image back to the screen: the origin plus the pixel
    // divided by f. With f at 1430 / 1920, pixel 715 lies 960 points from the left edge.
    state.shots.set(id, { origin: { x, y }, f: shot.f, size: { width, height } });
    const size = `${Math.round(width)}×${Math.round(height)} pt`;
    const text = mt(
      `窗口 ${id} ${quoted(title)}（${owner}）· ${size}。${shotNote(shot)}`,
      `Window ${id} ${quoted(title)} (${owner}) · ${size}. ${shotNote(shot)}`,
    );
    return { text, data: shot.data, mime: shot.mime };
  }

  // Returns a position in this very list, which is the number the tool is given. Without a primary
  // display, main means the first one. Text that is no number becomes NaN, finds no display and
  // ends in the last error.
  function indexOf(displays: AdDisplay[], screen: DesktopShotOpts['screen']): number {
    const work = place.screen.display()?.id;
    const index =
      screen === 'main'
        ? Math.max(
            0,
            displays.findIndex(({ is_primary }) => is_primary),
          )
        : screen === 'work'
          ? displays.findIndex(({ id }) => id === work)
          : Number(screen);
    // Comes before the general check, so that a closed work screen is answered with how to open
    // it.
    if (screen === 'work' && (!work || index < 0))
      throw new Error(
        mt('工作屏没开：先 desktop_screen open', 'The work screen is not open: run desktop_screen open first'),
      );
    if (displays[index]) return index;
    throw new Error(
      mt(
        `没有第 ${screen} 块屏：desktop_apps 最后列着屏幕清单`,
        `There is no screen ${screen}: desktop_apps lists the screens at the end`,
      ),
    );
  }

  async function shootScreen(state: KeyState, { screen }: DesktopShotOpts, options: RunOpts) {
    const displays = await lookups.displays(options);
    const index = indexOf(displays, screen);
    const display = displays[index]!;
    const { x, y, width, height } = display.bounds;
    const shot = await capture(state, ['--screen', String(index)], display.bounds, options);
    const banner = await lease.leaseBanner();
    // The picture is already taken, so a failed listing only leaves wins out of the record.
    const all = await lookups.everyWindow(options).catch(() => undefined);
    // Having the same place is not enough, nor is being a window of ours: both must hold, so that
    // other windows under the banner stay in the list.
    const isBanner = ({ pid, bounds }: AdWindow) =>
      Boolean(banner && bounds && lookups.seemsOwn(pid) && isSameArea(bounds, banner));
    const wins = all?.filter((window) => !isBanner(window));
    const id = `screen:${display.id}`;
    state.shots.set(id, { origin: { x, y }, f: shot.f, size: { width, height }, ...(wins && { wins }) });
    state.lastScreen = id;
    const start = `${lookups.displayName(display)} ${index}`;
    const text = mt(
      `${start}（${display.id}）· ${width}×${height} pt，左上角在全局 (${x}, ${y})。${shotNote(shot)}`,
      `${start} (${display.id}) · ${width}×${height} pt, top-left corner at global (${x}, ${y}). ${shotNote(shot)}`,
    );
    return { text, data: shot.data, mime: shot.mime };
  }

  // Holds the promise and not its result, so callers who come while a picture is being taken wait
  // for that one and start no other.
  let peek: { at: number; width: number; result: Promise<DesktopPreview> } | undefined;
  let peekDisplays: { list: AdDisplay[]; at: number } | undefined;

  // A display missing from the kept list causes a new listing even within the five seconds, so a
  // screen that has just opened is found. If it is still missing, the result is -1.
  async function workIndex(id: string): Promise<number> {
    const known = peekDisplays && Date.now() - peekDisplays.at < DISPLAYS_TTL ? peekDisplays.list : [];
    const found = known.findIndex((display) => display.id === id);
    if (found >= 0) return found;
    peekDisplays = { list: await lookups.displays(), at: Date.now() };
    return peekDisplays.list.findIndex((display) => display.id === id);
  }

  // Failures of any step end in an answer without a picture. The value of mine is provisional, as
  // preview puts in its own.
  async function peekAt(id: string, width: number): Promise<DesktopPreview> {
    const none = { open: true, mine: true };
    const file = newFile();
    try {
      const index = await workIndex(id);
      if (index < 0) return none;
      const args = ['screenshot', '--screen', String(index), `${file}.png`];
      const { ok } = await host.run(args, { timeoutMs: 10_000 });
      const picture = ok && existsSync(`${file}.png`) ? await liveJpeg(`${file}.png`, `${file}.jpg`, width) : null;
      return picture ? { ...none, ...picture, at: Date.now() } : none;
    } catch {
      return none;
    } finally {
      for (const ending of ['png', 'jpg']) await rm(`${file}.${ending}`, { force: true }).catch(() => {});
    }
  }

  return {
    /** For a state that the caller holds already. */
    shootWindow: (state: KeyState, options: DesktopShotOpts, signal?: AbortSignal) =>
      shootWindow(state, options, { signal: sigOf(state, signal) }),

    async screenshot(key: string, options: DesktopShotOpts, signal?: AbortSignal) {
      const state = keys.state(key);
      await health.gate();
      const limits = { signal: sigOf(state, signal) };
      // Screen 0 is a valid choice, so this compares with null and does not test for truth.
      if (options.screen != null) return shootScreen(state, options, limits);
      if (options.app) await allowed(lookups, options.app);
      return shootWindow(state, options, limits);
    },

    /** What the work screen shows, for those whose conversation uses it. Never fails. */
    async preview(owner: string, maxWidth: number): Promise<DesktopPreview> {
      const work = place.screen.display();
      if (!work) {
        // Forgets whose screen it was once it is closed, so the next one does not start out with
        // the old key.
        place.screenKey = undefined;
        return { open: false, mine: false };
      }
      const mine = owner === LIVE_OWNER || Boolean(owner && place.screenKey?.startsWith(owner));
      if (!mine || !settings().enabled || !paths().bin) return { open: true, mine };
      // No usable number, or zero, means 480; the rest is held between 160 and 1280, so 100
      // becomes 160 and 5000 becomes 1280.
      const width = Math.min(1280, Math.max(160, Math.round(maxWidth) || 480));
      const isRecent = peek && peek.width === width && Date.now() - peek.at < (owner === LIVE_OWNER ? 250 : 700);
      // The age counts from the start of the capture, and an answer without a picture is shared
      // for just as long.
      if (!isRecent) peek = { at: Date.now(), width, result: peekAt(work.id, width) };
      return { ...(await peek!.result), mine };
    },
  };
}
