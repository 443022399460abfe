/*
 * Finds the chat models on disk by walking publisher folders and the model folders in them. Each
 * model folder is first tried as one MLX model, described by its JSON files and chat template, and
 * otherwise searched for GGUF files, described by their names and headers. Keys made from names
 * can collide, so they are lengthened at the end, once all models are known. The disk is reached
 * only through `ModelsFolder`.
 */
import type { LocalModel } from '@lumivane/core/channels';
import { contextLengthOf } from './gguf.ts';
import {
  displayName,
  isGguf,
  isLaterShard,
  isProjector,
  keyOf,
  paramsOf,
  quantOf,
  shardsOf,
  thinksByName,
  withoutGguf,
  withoutShard,
} from './names.ts';

interface Entry {
  name: string;
  folder: boolean;
  size: number;
}

/** Paths are relative to the models folder. None rejects: what can't be read is empty or null. */
export interface ModelsFolder {
  /** Links count as what they point to. */
  list(path: string): Promise<Entry[]>;
  read(path: string): Promise<string | null>;
  /** The first 64 KB, in which a GGUF file describes its model. */
  head(path: string): Promise<Uint8Array | null>;
}

interface MlxConfig {
  model_type?: string;
  /**
   * Where this is present, the layer count is taken from it and not from the top level.
   */
  text_config?: MlxConfig;
  vision_config?: unknown;
  num_hidden_layers?: number;
  max_position_embeddings?: number;
  quantization?: { bits?: number };
  quantization_config?: { bits?: number };
}

const USUAL_CONTEXT = 32_768;

const totalSize = (entries: Entry[]) => entries.reduce((sum, { size }) => sum + size, 0);

/**
 * Gives null both for a file that can't be read and for one that isn't valid JSON. The type is the
 * caller's claim; the content isn't checked against it.
 */
async function readJson<T = Record<string, unknown>>(disk: ModelsFolder, path: string): Promise<T | null> {
  try {
    return JSON.parse((await disk.read(path)) ?? '');
  } catch {
    return null;
  }
}

/**
 * The separate template file wins, and the tokenizer's configuration is read only without it. The
 * result is merely searched for marks such as `tools`, so a list can be passed on as JSON text.
 */
async function chatTemplate(disk: ModelsFolder, path: string): Promise<string> {
  const template =
    (await disk.read(`${path}/chat_template.jinja`)) ??
    (await readJson(disk, `${path}/tokenizer_config.json`))?.chat_template;
  // Some tokenizers hold a list of named templates.
  return typeof template === 'string' ? template : JSON.stringify(template ?? '');
}

async function mlxModel(disk: ModelsFolder, publisher: string, folder: string, entries: Entry[]) {
  const path = `${publisher}/${folder}`;
  const has = (ending: string) => entries.some(({ name }) => name.endsWith(ending));
  // A weight file that is still a `.part` hides the whole model until its download is complete.
  // Undefined sends the folder on to `ggufModels`.
  if (!has('.safetensors') || has('.safetensors.part')) return undefined;
  const config = await readJson<MlxConfig>(disk, `${path}/config.json`);
  const text = config?.text_config ?? config;
  if (!config || !text?.num_hidden_layers) return undefined;
  // Encoders and speech models also come as safetensors with a layer count, but can't hold a chat.
  if (/bert|embed|clip|siglip|whisper/i.test(config.model_type ?? '')) return undefined;
  const template = await chatTemplate(disk, path);
  const generation = await readJson(disk, `${path}/generation_config.json`);
  // Settings that are absent or not numbers are dropped below, so `sampling` has only values that
  // the model's own configuration gives.
  const sampling = ['temperature', 'top_p', 'top_k'].map((name) => [name, generation?.[name]]);
  const bits = config.quantization?.bits ?? config.quantization_config?.bits;
  return {
    key: keyOf(folder),
    name: displayName(folder),
    size: totalSize(entries),
    path,
    publisher,
    maxContext: text.max_position_embeddings ?? config.max_position_embeddings ?? USUAL_CONTEXT,
    tools: template.includes('tools'),
    vision: Boolean(config.vision_config),
    params: paramsOf(folder),
    arch: config.model_type ?? null,
    format: 'mlx',
    quant: bits ? `${bits}bit` : null,
    thinkTags: template.includes('<|think_off|>'),
    thinks: /<think>|enable_thinking|reasoning_content/.test(template),
    sampling: Object.fromEntries(sampling.filter(([, value]) => typeof value === 'number')),
  } satisfies LocalModel;
}

/**
 * One folder can give several models, one for each file that is whole or a first shard. Size adds
 * up the shards but not the projector, whose presence marks every model in the folder as seeing
 * pictures.
 */
async function ggufModels(disk: ModelsFolder, publisher: string, folder: string, entries: Entry[]) {
  const names = entries.map(({ name }) => name);
  const unfinished = names.filter((name) => name.endsWith('.part')).map((name) => name.slice(0, -'.part'.length));
  // A sharded model is left out while another of its shards is unfinished: `m-00001-of-00002.gguf`
  // doesn't count beside `m-00002-of-00002.gguf.part`. An unfinished first file needs no such
  // test, since its name doesn't end in `.gguf`.
  const files = names
    .filter((name) => isGguf(name) && !isProjector(name) && !isLaterShard(name))
    .filter((name) => !shardsOf(name, unfinished).some((shard) => shard !== name));
  return Promise.all(
    files.map(
      async (file): Promise<LocalModel> => ({
        key: keyOf(file),
        name: displayName(withoutShard(file)),
        size: totalSize(entries.filter(({ name }) => shardsOf(file, names).includes(name))),
        path: `${publisher}/${folder}/${file}`,
        publisher,
        maxContext:
          contextLengthOf((await disk.head(`${publisher}/${folder}/${file}`)) ?? new Uint8Array()) ?? USUAL_CONTEXT,
        tools: true,
        vision: names.some((name) => isProjector(name) && isGguf(name)),
        params: paramsOf(file),
        arch: null,
        format: 'gguf',
        quant: quantOf(withoutShard(file)),
        thinkTags: false,
        thinks: thinksByName(`${folder}/${file}`),
      }),
    ),
  );
}

/**
 * Lengthens the key of every model in a colliding group, not just of the later ones, so a key
 * doesn't depend on the order in which folders are listed.
 */
function renameDuplicates(models: LocalModel[], longerKey: (model: LocalModel) => string): LocalModel[] {
  const byKey = Map.groupBy(models, ({ key }) => key);
  return models.map((model) => (byKey.get(model.key)?.length === 1 ? model : { ...model, key: longerKey(model) }));
}

/**
 * The chat models in a folder laid out as publisher/model/files. Reads names, small files and the beginnings of large
 * ones, never weights.
 */
export async function scanModels(disk: ModelsFolder): Promise<LocalModel[]> {
  // Looks into all folders at one level at the same time, leaving out hidden ones. Used twice, for
  // publishers and for the models of each.
  async function inFolders(path: string, find: (name: string) => Promise<LocalModel[]>): Promise<LocalModel[]> {
    const folders = (await disk.list(path)).filter(({ name, folder }) => folder && !name.startsWith('.'));
    return (await Promise.all(folders.map(({ name }) => find(name)))).flat();
  }
  const found = await inFolders('', (publisher) =>
    inFolders(publisher, async (folder) => {
      const entries = await disk.list(`${publisher}/${folder}`);
      const mlx = await mlxModel(disk, publisher, folder, entries);
      return mlx ? [mlx] : ggufModels(disk, publisher, folder, entries);
    }),
  );
  // Two steps keep keys as short as they can be. `m-Q2_K.gguf` and `m-Q4_K_M.gguf` in `a/m` both
  // start as `m`, both become `a/m`, and only then take their paths, `a/m/m-q2_k` and
  // `a/m/m-q4_k_m`.
  const byPublisher = renameDuplicates(found, ({ publisher, key }) => `${publisher.toLowerCase()}/${key}`);
  return renameDuplicates(byPublisher, ({ path }) => withoutGguf(path).toLowerCase());
}
