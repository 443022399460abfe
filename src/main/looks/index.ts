import { handle } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';

const looks: (() => Promise<unknown>)[] = [];

/** Whether news are fetched without being asked for: lists of models, rules against ads, tools for videos, versions. */
export const looksByItself = (): boolean => loadConfig().looksByItself !== false;

/** `look` is called when the user asks for all news at once. */
export const onLook = (look: () => Promise<unknown>): void => void looks.push(look);

export function registerLooks(): void {
  handle('update:looks', (_, on) => {
    if (typeof on === 'boolean') saveConfig({ ...loadConfig(), looksByItself: on });
    return looksByItself();
  });
  handle('update:look', async () => {
    const ends = await Promise.allSettled(looks.map((look) => look()));
    const failed = ends.find((end) => end.status === 'rejected');
    if (failed) throw failed.reason;
  });
}
