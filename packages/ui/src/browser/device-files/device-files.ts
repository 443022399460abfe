import { isRecord, type JsonRecord, parseJson } from '@lumivane/core/formats';
import type { VaultFS } from '@lumivane/core/library';
import { onFilesChanged, ownDeviceId, useAppStore, useLibraryFolder } from '../../frame/app/index.ts';

const FOLDER = '.browser';
const DAY = 86_400_000;

const deviceId = ownDeviceId('browser-device');

/** Without records from times to come: they would outdo whatever people do until then. */
function believable(content: JsonRecord): JsonRecord {
  const latest = Date.now() + DAY;
  const isPast = (value: unknown) =>
    !isRecord(value) || [value.t, value.at, value.added, value.changed].every((time) => !(Number(time) > latest));
  const kept = Object.entries(content).filter(([, value]) => isPast(value));
  return Object.fromEntries(kept.map(([name, value]) => [name, Array.isArray(value) ? value.filter(isPast) : value]));
}

interface DeviceFile {
  isOwn: boolean;
  content: JsonRecord;
}

interface Options {
  /** Takes in what the devices have written, and gives what this one's file should hold. */
  merge(files: DeviceFile[]): object;
  /** Milliseconds for which local changes are gathered. */
  delay: number;
  indent?: number;
}

/** Shares something through the library: every device writes a file of its own, and reads those of all. */
export function deviceFiles(prefix: string, { merge, delay, indent }: Options) {
  const pattern = new RegExp(`^\\${FOLDER}/${prefix}-[^/]+\\.json$`);
  const ownPath = () => `${FOLDER}/${prefix}-${deviceId()}.json`;
  let running: Promise<void> | undefined;
  let isWanted = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function run(fs: VaultFS): Promise<void> {
    const { path: folder } = useLibraryFolder.getState();
    const entries = await fs.list(FOLDER).catch(() => []);
    const paths = entries.map(({ name }) => `${FOLDER}/${name}`).filter((path) => pattern.test(path));
    const texts = await Promise.all(paths.map((path) => fs.readText(path).catch(() => null)));
    const files = paths.flatMap((path, at) => {
      const content = parseJson(texts[at] ?? '');
      return isRecord(content) ? [{ isOwn: path === ownPath(), content: believable(content) }] : [];
    });
    // Another library has been opened meanwhile.
    if (useLibraryFolder.getState().path !== folder) return;
    const text = JSON.stringify({ device: deviceId(), ...merge(files) }, null, indent);
    const written = texts[paths.indexOf(ownPath())] ?? null;
    // One that can't be read just now may hold what is nowhere else.
    if (text !== written) await fs.writeText(ownPath(), text, written);
  }

  /** Calls during a run make one more run. What fails stays in the device's storage, for the next one. */
  function sync(): Promise<void> {
    const { vault, platform } = useAppStore.getState();
    if (!vault || !platform) return Promise.resolve();
    isWanted = running !== undefined;
    running ??= run(platform.fs)
      .catch((error) => console.warn(`[${prefix}]`, error))
      .then(() => {
        running = undefined;
        if (isWanted) void sync();
      });
    return running;
  }

  return {
    sync,

    syncSoon(): void {
      if (timer !== undefined) return;
      timer = setTimeout(() => {
        timer = undefined;
        void sync();
      }, delay);
    },

    /** Runs now, for every library that opens, and when another device's file changes. */
    follow(): void {
      void sync();
      useAppStore.subscribe((now, before) => now.vault !== before.vault && sync());
      onFilesChanged((path) => path === FOLDER || (pattern.test(path) && path !== ownPath()), sync);
    },
  };
}
