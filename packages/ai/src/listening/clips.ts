import { mt } from '@lumivane/core/i18n';
import type { ImageBlock, TextBlock } from '../messages/index.ts';

/** Clips of a song as a request carries them: sound rides in image blocks. */
export interface Clips {
  blocks: ImageBlock[];
  /** One for each block. */
  names: string[];
  seconds: number;
  /** Of the blocks' base64 texts. */
  bytes: number;
}

/** Introduces clips to the model. */
export function clipsLabel({ names, seconds }: Pick<Clips, 'names' | 'seconds'>): TextBlock {
  const all = names.join(' / ');
  const length = Math.round(seconds);
  const text = mt(
    `[音频附件] 刚才听诊的试听片段：${all}（${length} 秒）`,
    `[Audio attached] the listening clips from the check just now: ${all} (${length} s)`,
  );
  return { type: 'text', text };
}
