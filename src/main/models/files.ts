/*
 * Gives access to three files in one folder: settings, cached model lists and a device id.
 * Settings go through the shared config functions, the cache is plain JSON, and the id is made
 * when first asked for.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelCache } from '@lumivane/ai/models';
import type { AiSettings } from '@lumivane/core/channels';
import { readConfig, writeConfig } from '../config/index.ts';
import { saveFile, saveFileNow, setAside } from '../save/index.ts';

/** What the model service keeps in the data folder, apart from the credentials. */
export function modelFiles(folder: string) {
  const settings = join(folder, 'ai-settings.json');
  const cache = join(folder, 'model-lists.json');
  const device = join(folder, 'device-id');
  return {
    loadSettings: () => readConfig(settings) as AiSettings,
    saveSettings: (record: AiSettings) => writeConfig(settings, { ...record }, { saveFileNow, setAside }),
    modelCache: {
      // Rejects when the file is absent or isn't JSON; the caller has to cope with that.
      load: async (): Promise<ModelCache> => JSON.parse(await readFile(cache, 'utf8')),
      save: (record: ModelCache) => saveFile(cache, JSON.stringify(record, null, 2)),
    },
    deviceId(): string {
      try {
        const stored = readFileSync(device, 'utf8').trim();
        // An empty or cut file fails the pattern and gets a new id, just like a missing one.
        if (/^[\da-f-]{36}$/i.test(stored)) return stored;
      } catch {}
      const id = randomUUID();
      saveFileNow(device, id);
      return id;
    },
  };
}
