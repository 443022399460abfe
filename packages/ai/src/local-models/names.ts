/**
 * Reads from file and folder names what they tell about a model, by patterns alone and without
 * opening anything. The quantisation counts only at the end of a name, so callers take off a shard
 * suffix first, while `.gguf` is removed here.
 */
const QUANT =
  /[-_.]?(\d+(?:\.\d+)?-?bits?|bf16|fp16|f16|mxfp4|nvfp4|fp4|fp8|int4|int8|q\d(?:_[a-z\d]+)*|iq\d[a-z\d_]*)$/i;
const THINKS = /qwen3|qwq|deepseek-r1|r1-distill|think|reason|gpt-oss|magistral|glm-4\.[5-9]/i;

export const isGguf = (name: string): boolean => /\.gguf$/i.test(name);
export const withoutGguf = (name: string): string => name.replace(/\.gguf$/i, '');
/** The file through which a GGUF model sees pictures. */
export const isProjector = (name: string): boolean => /mmproj/i.test(name);
export const isLaterShard = (name: string): boolean => /-(?!00001)\d{5}-of-/i.test(name);
export const withoutShard = (name: string): string => name.replace(/-\d{5}-of-\d{5}(?=\.gguf$)/i, '');

/** The files among `names` that make up the GGUF model whose first file is given. */
export function shardsOf(first: string, names: string[]): string[] {
  if (withoutShard(first) === first) return [first];
  // Compares names without their shard numbers, and leaves out an unsharded file of the same base
  // name.
  return names.filter((name) => name !== withoutShard(name) && withoutShard(name) === withoutShard(first));
}

const bare = (name: string) => withoutGguf(name).replace(QUANT, '');

export const quantOf = (name: string): string | null => QUANT.exec(withoutGguf(name))?.[1] ?? null;
/**
 * `m-Q4_K_M.gguf` and `m-Q2_K.gguf` both give `m`; a name that is nothing but a quantisation keeps
 * it.
 */
export const keyOf = (name: string): string => (bare(name) || withoutGguf(name)).toLowerCase();
export const displayName = (name: string): string =>
  bare(name)
    .replace(/[-_](?:mlx|gguf)$/i, '')
    .replace(/[-_]/g, ' ') || withoutGguf(name);
/**
 * `Qwen3-8B-4bit` gives `8B`: the `b` of `bit` is followed by a letter.
 */
export const paramsOf = (name: string): string | null =>
  /(\d+(?:\.\d+)?) *([bm])(?![a-z])/i.exec(name)?.slice(1).join('').toUpperCase() ?? null;
export const thinksByName = (name: string): boolean => THINKS.test(name);
