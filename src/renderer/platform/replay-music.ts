/*
 * Answers as the music bridge from fixtures, which the page's query chooses: `music-fixture` names
 * the recorded session, `music-lib=big` asks for the big library, and `music-replay=manual` stops
 * both from running on by themselves. connect loads a session and attaches its replay to the
 * client through a port. The library is made on first use and then shared by the calls that need
 * it, while projects, microphone and dialogs give fixed answers.
 */
import type { MusicOpen, MusicProjectEntry, MusicStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { Fixture } from '@lumivane/tessik-client/replay';
import type { MusicBridge } from '@lumivane/ui/kit/platform';

type LibraryHost = Awaited<ReturnType<typeof import('@lumivane/ui/music').loadLibraryFixture>>;
type Library = ReturnType<LibraryHost['createLibraryFixture']>;

/**
 * The glob gives a loading function for each file, so a session is fetched only when connect calls
 * its function.
 */
const sessions = import.meta.glob<Fixture>('../fixtures/*.tessik-fixture.json', { import: 'default' });
const NAMES = new Set(['vocal', 'rec', 'deliver']);
const STEP_MS = 100;

const status: MusicStatus = { available: true, state: 'running', gen: 1, readOnly: true };
const song: MusicOpen = { path: 'fixture:session-basic', cacheDir: '', assetRoots: [] };
const nothing = async () => {};

/** Music mode without an engine: a recorded session plays it, and the instruments are made up. */
export function replayMusic(): MusicBridge {
  const query = new URLSearchParams(location.search);
  const asked = query.get('music-fixture') ?? '';
  // An absent or unknown name falls back to 'basic', so 'rec' gives session-rec and 'other' gives
  // session-basic.
  const session = NAMES.has(asked) ? asked : 'basic';
  const isManual = query.get('music-replay') === 'manual';
  const entry = (): MusicProjectEntry => ({
    ...{ path: song.path, title: tx('示例'), opened: 0, external: false, missing: false },
  });

  let library: Promise<Library> | undefined;
  async function makeLibrary(): Promise<Library> {
    const { loadLibraryFixture } = await import('@lumivane/ui/music');
    const { createLibraryFixture } = await loadLibraryFixture();
    const made = createLibraryFixture(query.get('music-lib') === 'big');
    Object.assign(globalThis, { __musicLib: made.ctl });
    // In manual mode nothing moves the library's time on except calls of `advance` through the
    // global `__musicLib`.
    if (!isManual) setInterval(() => made.ctl.advance(STEP_MS), STEP_MS);
    return made;
  }
  function openLibrary(): Promise<Library> {
    // Keeps the promise rather than its result, so calls that come while the library still loads
    // share it, and only one interval is started.
    library ??= makeLibrary();
    return library;
  }

  return {
    status: async () => status,
    onStatus: () => () => {},
    retry: async () => status,
    connect(client) {
      let isOver = false;
      // Until the replay exists, ending can only leave a note, which is looked at once the fixture
      // has loaded. From then on `end` is the replay's own close.
      let end = () => {
        isOver = true;
      };
      const load = sessions[`../fixtures/session-${session}.tessik-fixture.json`];
      Promise.all([import('@lumivane/tessik-client/replay'), load()])
        .then(([{ createReplay }, fixture]) => {
          // The client left while the fixture was loading, so no replay may be started or
          // attached.
          if (isOver) return;
          const replay = createReplay(fixture, isManual ? { autoplay: false } : { loop: true });
          end = replay.close;
          if (isManual) Object.assign(globalThis, { __musicReplay: replay });
          return client.attachPort(replay.port, 1);
        })
        .catch((error) => client.markFailed(String(error)));
      // Reads `end` when called; handing out `end` itself would fix the early version, which
      // closes no replay.
      return () => end();
    },
    projects: {
      list: async () => [entry()],
      reserve: async () => song,
      resolve: async () => song,
      pick: async () => null,
      touch: nothing,
      forget: nothing,
      trash: nothing,
      reveal: nothing,
    },
    library: {
      port: () => ({
        call: async (...args) => (await openLibrary()).port.call(...args),
        subscribe(handler) {
          // The caller gets its stop function at once, before the library is there. Stopping early
          // waits for the subscription to be made and then ends it.
          const ends = openLibrary().then(({ port }) => port.subscribe(handler as never));
          return () => void ends.then((stop) => stop());
        },
      }),
      pathFor: (file) => `/fixture-drop/${file.name}`,
      downloadsDir: async () => '/fixture-downloads',
      openUrl: async (address) => (await openLibrary()).host.openUrl(address),
      pickFolder: async () => (await openLibrary()).host.pickFolder(),
      reveal: async (path) => (await openLibrary()).host.reveal(path),
      previewUrl: async () => (await openLibrary()).host.previewUrl(),
    },
    mic: {
      status: async () => ({ status: 'granted', simulated: true }),
      ask: async () => ({ status: 'granted', simulated: true }),
      openSettings: nothing,
    },
    pickDir: async () => null,
    deliver: {
      loopPreviewUrl: async () => (await openLibrary()).host.previewUrl(),
      pickFiles: async () => [],
      pickSave: async () => null,
      revealExport: nothing,
      pickReference: async () => null,
    },
  };
}
