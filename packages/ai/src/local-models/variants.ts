import type { Fit, ModelFormat } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { isGguf, isProjector, withoutGguf, withoutShard } from './names.ts';

export interface HubFile {
  /** Relative to the repository. */
  path: string;
  size: number;
}

/** One quantisation of a model. */
export interface Variant {
  name: string;
  files: string[];
  size: number;
  /** The folder of an MLX variant; `.` is the top level. */
  dir?: string;
}

export interface PlanFile extends HubFile {
  /** Relative to the target. */
  local: string;
}

export interface DownloadPlan {
  /** Relative to the models folder. */
  target: string;
  files: PlanFile[];
}

/** Parts that accompany a model and can't chat by themselves. */
const SKIPPED = /mmproj|imatrix(?:\.gguf)?$|^(?:mtp|draft|vae|text_encoder|vision_tower|original)(?:[-_.]|$)/i;
/** The usual balance of size and quality, best first. */
const PREFERRED = [/q4_k_m/i, /q4|4-?bit|fp4/i];

const fileName = (path: string) => path.slice(path.lastIndexOf('/') + 1);
const folderOf = (path: string) => (path.includes('/') ? path.slice(0, path.lastIndexOf('/')) : '.');
const variantOf = (name: string, files: HubFile[]): Variant => ({
  name,
  files: files.map(({ path }) => path),
  size: files.reduce((sum, { size }) => sum + size, 0),
});

export const formatOf = (files: HubFile[]): ModelFormat => (files.some(({ path }) => isGguf(path)) ? 'gguf' : 'mlx');

export const isRepoId = (id: unknown): boolean =>
  typeof id === 'string' && /^[\w.-]+\/[\w.-]+$/.test(id) && !/(?:^|\/)\.+(?:\/|$)/.test(id);

export function checkRepoId(id: string): void {
  if (!isRepoId(id)) throw new Error(tx('模型名不对：{id}', { id }));
}

function ggufVariants(files: HubFile[]): Variant[] {
  const weights = files.filter(({ path }) => isGguf(path) && !SKIPPED.test(fileName(path)));
  const series = Map.groupBy(weights, ({ path }) => withoutGguf(withoutShard(path)));
  const byName = Map.groupBy(series.keys(), fileName);
  return [...series].map(([key, shards]) =>
    variantOf(byName.get(fileName(key))?.length === 1 ? fileName(key) : key, shards),
  );
}

function mlxVariants(files: HubFile[]): Variant[] {
  return [...Map.groupBy(files, ({ path }) => folderOf(path))]
    .filter(([dir]) => !SKIPPED.test(fileName(dir)))
    .filter(([, inside]) => inside.some(({ path }) => fileName(path) === 'config.json'))
    .filter(([, inside]) => inside.some(({ path }) => path.endsWith('.safetensors')))
    .map(([dir, inside]) => ({ ...variantOf(dir === '.' ? tx('默认') : dir, inside), dir }));
}

/** Smallest first. */
export const variants = (files: HubFile[], format: ModelFormat): Variant[] =>
  (format === 'gguf' ? ggufVariants(files) : mlxVariants(files)).sort((a, b) => a.size - b.size);

/** A good fit leaves a fifth of the limit to the context. */
export function fitOf(size: number, gpuLimit: number): Fit {
  if (!size) return 'unknown';
  if (size <= gpuLimit * 0.8) return 'good';
  return size <= gpuLimit ? 'tight' : 'no';
}

/** Four bits where they fit well, else the largest that does, else the smallest. Takes them smallest first. */
export function recommend(all: Variant[], gpuLimit: number): Variant | undefined {
  const fitting = all.filter(({ size }) => fitOf(size, gpuLimit) === 'good');
  const preferred = PREFERRED.map((pattern) => fitting.find(({ name }) => pattern.test(name))).find(Boolean);
  return preferred ?? fitting.at(-1) ?? all[0];
}

/** Which files to fetch, and where they go. */
export function downloadPlan(id: string, files: HubFile[], format: ModelFormat, name?: string | null): DownloadPlan {
  checkRepoId(id);
  const all = variants(files, format);
  const variant = all.find((each) => each.name === name) ?? (all.length === 1 ? all[0] : undefined);
  if (!variant) throw new Error(tx('先选一个版本'));
  const own = files.filter(({ path }) => variant.files.includes(path));
  const projectors = files.filter(({ path }) => isGguf(path) && isProjector(fileName(path)));
  const wanted =
    format === 'gguf'
      ? [...own, ...projectors.sort((a, b) => b.size - a.size).slice(0, 1)]
      : own.filter(({ path }) => !fileName(path).startsWith('.git'));
  const { dir = '.' } = variant;
  return {
    target: dir === '.' ? id : `${id}-${dir.replace(/[^\w.-]+/g, '-')}`,
    files: wanted.map((file) => ({ ...file, local: fileName(file.path) })),
  };
}
