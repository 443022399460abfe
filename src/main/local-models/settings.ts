/*
 * Keeps the local-model settings in one JSON file, with defaults for values that are absent or of
 * the wrong type. Each setter lays its change over the stored object and writes the whole back, so
 * the other keys stay.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { DEFAULT_IDLE_MIN, IDLE_CHOICES } from '@lumivane/ai/local-models';
import { readConfig, writeConfig } from '../config/index.ts';
import { saveFileNow, setAside } from '../save/index.ts';

/** LM Studio's folder, so that nothing is downloaded twice. */
export const DEFAULT_DIR = join(homedir(), '.lmstudio', 'models');
export const DEFAULT_CTX = 32_768;

/** The file is read at every use. */
export function localSettings(dataFolder: string) {
  const file = join(dataFolder, 'local-models.json');
  const store = (change: object) => writeConfig(file, { ...readConfig(file), ...change }, { saveFileNow, setAside });

  function read() {
    const { dir, ctx, toolsOff, idle } = readConfig(file);
    return {
      dir: typeof dir === 'string' && dir ? dir : DEFAULT_DIR,
      ctx: Number(ctx) || DEFAULT_CTX,
      toolsOff: Array.isArray(toolsOff) ? (toolsOff as string[]) : [],
      idle: typeof idle === 'number' ? idle : DEFAULT_IDLE_MIN,
    };
  }

  return {
    read,
    // The default is stored as undefined, which `read` turns back into `DEFAULT_DIR`.
    setDir: (dir: string) => store({ dir: dir === DEFAULT_DIR ? undefined : dir }),
    // NaN and 0 become the default before clamping: 0 gives 32768, 1000 gives 4096, 300000 gives
    // 262144.
    setCtx: (tokens: number) => store({ ctx: Math.min(262_144, Math.max(4096, Math.round(tokens) || DEFAULT_CTX)) }),
    setIdle: (minutes: number) => store({ idle: IDLE_CHOICES.includes(minutes) ? minutes : DEFAULT_IDLE_MIN }),
    setTools(key: string, on: boolean): void {
      // Taking the key out first keeps it from being listed twice.
      const others = read().toolsOff.filter((each) => each !== key);
      store({ toolsOff: on ? others : [...others, key] });
    },
  };
}
