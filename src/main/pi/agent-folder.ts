// What Pi reads once, at its start. The user's own Pi folder is never touched.
import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { parseJson } from '@lumivane/core/formats';
import { type ChatModel, isSubscription } from '../models/index.ts';
import { makeFolder, saveFile } from '../save/index.ts';
import { USUAL_ANSWER } from './answer-room.ts';
import { type Auth, modelCompat, piRouteLater } from './credentials.ts';

const LEAST_RESERVE = 16_384;
const LEAST_KEPT = 20_000;

export const readJson = async (file: string) => Object(parseJson(await readFile(file, 'utf8').catch(() => '')));

/** Most starts change nothing, and so wait for no disk. */
export async function writeChanged(file: string, content: string | object): Promise<void> {
  const text = typeof content === 'string' ? content : JSON.stringify(content, null, 2);
  if (text === (await readFile(file, 'utf8').catch(() => null))) return;
  await makeFolder(dirname(file));
  await saveFile(file, text);
}

/** Pi compacts above its model's window less the reserve, so a smaller cap is told as a larger reserve. */
export function compactionCapped(window: number, cap = window) {
  const size = Math.min(window, cap);
  const usual = Math.max(LEAST_RESERVE, Math.round(size * 0.15));
  // A window below twice the least reserve would else be compacted at once, with nothing kept.
  const reserve = size < window || size <= LEAST_RESERVE ? Math.min(usual, Math.floor(size / 2)) : usual;
  const keepRecentTokens = Math.min(Math.max(LEAST_KEPT, Math.round(size * 0.2)), Math.floor((size - reserve) / 2));
  return { reserveTokens: window - size + reserve, keepRecentTokens };
}

/** Pi refuses the whole file, for every provider, over one value that it does not know. */
function modelEntry(model: ChatModel, { baseUrl }: Auth) {
  const { id, name, api, reasoning, thinkingLevelMap, contextWindow, maxTokens, provider } = model;
  const { input, output, cacheRead, cacheWrite } = model.cost;
  return {
    ...{ id, name, api, baseUrl, reasoning, thinkingLevelMap },
    input: model.input.filter((kind) => kind === 'text' || kind === 'image'),
    ...(contextWindow > 0 && { contextWindow }),
    ...(maxTokens > 0 && { maxTokens: Math.min(maxTokens, USUAL_ANSWER) }),
    cost: { input, output, cacheRead, cacheWrite },
    compat: modelCompat(provider, isSubscription(provider), model.compat),
  };
}

/** Models used before stay, since a subagent may be defined to use one. Their old addresses ended with the application. */
export async function writeModel(model: ChatModel, auth: Auth, folder: string): Promise<void> {
  const file = join(folder, 'models.json');
  const { providers } = await readJson(file);
  const earlier = Object.entries<{ models?: { id: string }[] }>(Object(providers)).flatMap(([provider, entry]) =>
    [entry?.models ?? []].flat().map(({ id }) => ({ provider, id })),
  );
  const others = earlier.filter(({ provider, id }) => provider !== model.provider || id !== model.id);
  const routes = await Promise.all(others.map(({ provider, id }) => piRouteLater(provider, id)));
  const used = [...routes.filter((one) => one !== undefined), { model, auth }];
  const entries = Map.groupBy(used, ({ model }) => model.provider)
    .entries()
    .map(([provider, group]) => {
      const { model, auth } = group.at(-1)!;
      const models = group.map((one) => modelEntry(one.model, one.auth));
      return [provider, { baseUrl: auth.baseUrl, api: model.api, apiKey: '$LUMIVANE_KEY', models }];
    });
  await writeChanged(file, { providers: Object.fromEntries(entries) });
}

export async function writeCompaction(model: ChatModel, folder: string, cap: number | undefined, tiered: boolean) {
  const file = join(folder, 'settings.json');
  const settings = await readJson(file);
  const own = { [`${model.provider}/${model.id}`]: compactionCapped(model.contextWindow || 128_000, cap) };
  const modelOverrides = { ...settings.compaction?.modelOverrides, ...own };
  const compaction = { ...settings.compaction, enabled: !tiered, modelOverrides };
  // Else a denial's reason comes one request late, when something was said before it.
  await writeChanged(file, { ...settings, steeringMode: 'all', compaction });
}

/** Without definitions the extension has no subagent. Its samples name a model, which here is the conversation's. */
export async function offerSubagents(samples: string, folder: string): Promise<void> {
  for (const name of await readdir(samples)) {
    const target = join(folder, 'agents', name);
    if (existsSync(target)) continue;
    await writeChanged(target, (await readFile(join(samples, name), 'utf8')).replace(/^model:.*\r?\n/m, ''));
  }
}
