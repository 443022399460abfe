/*
 * Records what passes between the page and the engine while the app is used, and writes it as
 * fixtures for replay. For each song the app is started and prepared, a logger is installed, and
 * the page is reloaded so that the log begins with the page itself. Every view is then walked
 * through and the song's scene acted out, and the log is fed to a Recorder, which makes the
 * fixture. Nothing is written if the text names a local folder or grows too large.
 */
import { writeFileSync } from 'node:fs';
import type { OpenProject, ToolSpecs } from '@lumivane/core/music';
import { fromBase64, Recorder } from '@lumivane/tessik-client/replay';
import type { Page } from 'playwright-core';
import { type Application, askEngine, askForPort, closeAll, createSandbox, startMusic } from '../../harness/index.ts';
import { inProject } from '../../harness/project.ts';
import { SOUND_RATE, startSoundCard } from '../../harness/sound-card.ts';
import { agentEdit, type SessionName, SONGS, writeSong } from './songs.ts';
import { settle, walkTracks, walkViews } from './walk.ts';

/**
 * Times are milliseconds on the page's own clock. Bytes are held as base64 text, since the log has
 * to leave the page as plain data.
 */
type Logged = { at: number; message: { bin?: string } & Record<string, unknown> };

declare global {
  interface Window {
    portLog: Logged[];
  }
}

/** Runs before the page's own scripts: notes what goes through the engine's port. */
function logPort(): void {
  window.portLog = [];
  const log = (message: Record<string, unknown>) => {
    // The bytes are taken out first, because JSON would turn them into an object with a key for
    // each byte.
    const { bin, ...rest } = message;
    const bytes = bin as (Uint8Array & { toBase64(): string }) | undefined;
    // At once, since the page may change what it has got.
    const copy = JSON.parse(JSON.stringify(rest));
    window.portLog.push({ at: performance.now(), message: { ...copy, ...(bytes && { bin: bytes.toBase64() }) } });
  };
  window.addEventListener('message', ({ data, ports: [port] }) => {
    if (data?.type !== 'tessik:port' || !port) return;
    // The original method is bound before it is replaced; called through the port afterwards, it
    // would be the wrapper calling itself.
    const post = port.postMessage.bind(port) as (message: unknown) => void;
    port.postMessage = (message: Record<string, unknown>) => {
      // Logged before it is sent, so that a request stands in the log ahead of its answer.
      log(message);
      post(message);
    };
    // An added listener leaves the page's own handler in place, and unlike setting onmessage it
    // does not start the port early.
    port.addEventListener('message', (event) => log(event.data));
  });
}

const skip = {
  // Stands in for a test's skip. There is no test to skip here, so a sound card that can't be had
  // ends the recording with the reason.
  skip(why?: unknown): never {
    throw new Error(String(why));
  },
};

/** Another client of the same engine. */
async function secondClient(app: Application): Promise<Page> {
  const other = await app.newWindow();
  await askForPort(other);
  await other.waitForFunction(() => window.enginePorts.length > 0);
  return other;
}

/** Plays the song to its end. */
async function playThrough(page: Page): Promise<void> {
  await page.getByRole('button', { name: '回到开头' }).click();
  await page.getByRole('button', { name: /^播放/ }).click();
  // The stop button shows that playing has begun. Without this wait the next line could find the
  // play button from before the start and return at once.
  await page.getByRole('button', { name: /^停止/ }).waitFor();
  await page.getByRole('button', { name: /^播放/ }).waitFor({ timeout: 120_000 });
}

/** Sings a few bars into the armed track. */
async function recordTake(page: Page, milliseconds: number): Promise<void> {
  const button = page.locator('.mu-rec-btn');
  await page.getByRole('button', { name: '回到开头' }).click();
  await button.click();
  // The time is counted from when recording is shown, not from the click, so the take isn't
  // shortened by a slow start.
  await page.getByText('录音中', { exact: true }).waitFor();
  await page.waitForTimeout(milliseconds);
  await button.click();
  // Stopping takes a while; the take is over only when the button's state is back to off.
  await page.waitForFunction(() => document.querySelector('.mu-rec-btn')?.getAttribute('data-rec') === 'off');
}

interface Scene {
  /** Whether a microphone hears a test tone. */
  sings?: true;
  /** Before the recording of the session begins. */
  before?(page: Page): Promise<void>;
  /** What is done beside opening every view. */
  look?(page: Page): Promise<void>;
  /** What happens in it. */
  act(app: Application, path: string): Promise<void>;
}

const play: Scene = { act: ({ page }) => playThrough(page) };

/** The answers to buttons that only measure. */
async function compareWithReference(page: Page): Promise<void> {
  await page.getByText('参考曲', { exact: true }).first().click();
  await page.getByRole('button', { name: '和混音比较' }).click();
  await page.getByRole('row', { name: /整合响度/ }).waitFor({ timeout: 120_000 });
}

/** The curve that a voice is expected to sing. */
async function lookAtPitch(page: Page): Promise<void> {
  await page
    .locator('[data-track=voice]')
    .first()
    .click({ position: { x: 8, y: 8 } });
  // Goes on by keyboard from the track that was clicked until the roll is open, then clicks into
  // the roll so that the next key is meant for it.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await page.locator('.mu-roll-notes').click({ position: { x: 5, y: 5 } });
  await page.keyboard.press('p');
  await page.locator('.mu-pitch-cv').waitFor();
  await page.waitForTimeout(2000);
  // The same key hides the curve again, so the rest of the session runs without it.
  await page.keyboard.press('p');
}

/**
 * The type asks for an entry for every session name, so a new song without a scene doesn't
 * compile.
 */
const scenes: Record<SessionName, Scene> = {
  vocal: { ...play, look: lookAtPitch },
  deliver: { ...play, look: compareWithReference },
  basic: {
    async act(app, path) {
      const other = await secondClient(app);
      // Opening the path again from the second client gives the id of the project, which the edit
      // needs. The edit thus reaches the page as one made by somebody else.
      const { project } = await askEngine<OpenProject>(other, 'project.open', { path });
      await app.page.waitForTimeout(6000);
      await askEngine(other, 'project.transact', { project, ...agentEdit });
      await app.page.waitForTimeout(2000);
      await other.close();
      await playThrough(app.page);
    },
  },
  rec: {
    sings: true,
    // Runs before the logger is installed, so this setting up and the first take are not in the
    // log as actions; the session opens a song that already has a take.
    async before(page) {
      const arm = page.getByRole('button', { name: '录音预备' }).last();
      // A right click chooses the input, and the plain click below arms the track.
      await arm.click({ button: 'right' });
      await page.getByRole('menuitemradio', { name: 'mic', exact: true }).click();
      await arm.click();
      await page.getByRole('button', { name: '录音设置' }).click();
      // With no count-in, the take begins at once and its length matches the time waited.
      await page.getByLabel('预备拍').selectOption('没有');
      await page.keyboard.press('Escape');
      await recordTake(page, 5000);
      await page.waitForTimeout(2500);
    },
    act: ({ page }) => recordTake(page, 10_000),
  },
};

const LARGEST = 300_000;
/**
 * The same clock that stamps the log, so these times can be compared with its entries.
 */
const now = (page: Page) => page.evaluate(() => performance.now());

async function record(name: SessionName): Promise<void> {
  const { title, description } = SONGS[name];
  const song = await writeSong(name);
  const sandbox = createSandbox();
  sandbox.write(Object.fromEntries(Object.entries(song.files).map(([file, bytes]) => [`songs/${file}`, bytes])));
  const path = sandbox.path('songs', song.file);
  const scene = scenes[name];
  const card = scene.sings && (await startSoundCard(skip));
  const env = card && { ...card.environment, KQ_MUSIC_NULL_AUDIO: '' };
  // Not awaited, so the tone goes on beside the recording. Shifting i gives 0, 0, 1, 1, 2, 2, so
  // samples come in equal pairs, the same for both of two interleaved channels.
  if (card) void card.play(Float32Array.from({ length: 600 * SOUND_RATE }, (_, i) => 0.4 * Math.sin((i >> 1) / 20)));
  await using app = await startMusic({ song: false, sandbox, answers: [[path]], ...(env && { env }) });
  const { page } = app;
  await page.getByRole('button', { name: '打开工程…' }).click();
  await page.locator('.mu-lanes[data-painted]').waitFor();
  await scene.before?.(page);
  // An init script takes effect only in documents loaded afterwards, hence the reload. The page
  // then gets a new port under the logger's eyes, and the song is opened again from the list.
  await page.context().addInitScript(logPort);
  await page.reload();
  await page.getByRole('button', { name: '音乐', exact: true }).click();
  await page.getByText(title, { exact: true }).click();
  await page.locator('.mu-lanes[data-painted]').waitFor();
  await page.waitForTimeout(2000);
  await page.getByRole('button', { name: '编辑器', exact: true, pressed: true }).waitFor();
  await walkTracks(page);
  await walkViews(page, async (view) => {
    console.log(`${name}: ${view}`);
    await settle(page);
  });

  await scene.look?.(page);

  // While it plays, the spectrum shows in few bytes.
  await page.getByText('频谱', { exact: true }).click();
  await page.getByLabel('分辨率').selectOption('1024');
  // These two times mark the part in which the scene is acted out. The walk through the views lies
  // before it but is in the log too, as the replay needs its answers.
  const from = await now(page);
  await scene.act(app, path);
  await page.waitForTimeout(1000);
  const until = await now(page);

  // Opened after the session has ended, and in a window of its own, so its question does not show
  // up in the page's log.
  const other = await secondClient(app);
  const { categories } = await askEngine<ToolSpecs>(other, 'engine.toolSpecs');
  const recorder = new Recorder();
  // Only which tools change nothing: what they are for is no matter of the views.
  recorder.heard({ t: 'req', id: -1, method: 'engine.toolSpecs', params: {} }, 0);
  // A made-up answer to the made-up request above: the tool list is emptied to save space and only
  // the categories are passed on.
  recorder.heard({ t: 'res', id: -1, ok: true, result: { tools: [], categories } }, 0);
  for (const { at, message } of await page.evaluate(() => window.portLog)) {
    const { bin, ...rest } = message;
    // Turns the text back into bytes, undoing what the logger did, so the recorder hears messages
    // as they were on the port.
    recorder.heard({ ...rest, ...(bin && { bin: fromBase64(bin) }) } as never, at);
  }
  const fixture = recorder.fixture({ name: title, description, from, until });
  // Local paths are replaced by fixed ones, so that the fixture doesn't depend on where it was
  // recorded.
  const text = JSON.stringify(fixture).replaceAll(sandbox.root, '/fixture').replaceAll(inProject(), '/app');
  // Looks for home, temporary and similar folders that the replacements missed, up to the next
  // quote. Such a folder right below /fixture is allowed. Without a match foreign is undefined and
  // the check passes.
  const [foreign] = /(?<!\/fixture)\/(?:tmp|home|root|work|Users)\/[^"]*/.exec(text) ?? [];
  if (foreign) throw new Error(`${name} names a folder of this computer: ${foreign}`);
  // Counts bytes, not characters, since a Chinese character takes three bytes in UTF-8.
  if (Buffer.byteLength(text) > LARGEST) throw new Error(`${name} takes ${Buffer.byteLength(text)} bytes.`);
  // Reached only after both checks, so a failed recording leaves an earlier fixture as it was.
  writeFileSync(inProject('src/renderer/fixtures', `session-${name}.tessik-fixture.json`), text);
  console.log(`${name}: ${Math.round(text.length / 1000)} kB`);
  await card?.close();
}

/** Records the named sessions anew, or all. */
export async function recordSessions(wanted: readonly string[]): Promise<void> {
  // Goes by the known songs one after another, so the order of the arguments doesn't matter and a
  // name that is not among them is passed over without a word.
  for (const name of Object.keys(SONGS) as SessionName[])
    if (wanted.length === 0 || wanted.includes(name)) await record(name);
  await closeAll();
}
