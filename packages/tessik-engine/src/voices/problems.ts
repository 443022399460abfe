/*
 * Builds the bilingual remarks that say why a track still sounds with its original voice, or why
 * giving it another one failed. They are plain values made from a path, a name or a voice's form;
 * nothing is thrown or looked up here. The two exported codes also serve refusals that are raised
 * elsewhere.
 */
import type { Remark } from '../engine/index.ts';
import { encoderNameFor, type VoiceFile } from './files.ts';

export const UNAVAILABLE = 'voice.model_unavailable';
export const VOICE_FAILED = 'voice.failed';

/**
 * Splits at either kind of slash and skips empty parts: `/a/b/` gives `b`. A path of slashes alone
 * comes back unchanged.
 */
const lastPart = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? path;

export const goneVoice = (model: string): Remark => {
  const name = lastPart(model);
  return {
    code: UNAVAILABLE,
    severity: 'error',
    message: {
      zh: `音色模型“${name}”不在这台电脑上，或者打不开，现在听到的是原声`,
      en: `The voice model “${name}” isn’t on this computer or can’t be read: you hear the original voice`,
    },
    fixHint: {
      zh: '导入它的文件夹，就会接着用',
      en: 'Import its folder, and it will be used again',
    },
  };
};

/**
 * The voice's own feature size decides the name: 768 asks for `vec-768-layer-12.onnx`.
 */
export const missingEncoder = ({ features }: Extract<VoiceFile, { kind: 'voice' }>): Remark => {
  const name = encoderNameFor(features);
  return {
    code: 'voice.encoder_missing',
    severity: 'error',
    message: {
      zh: `还缺内容编码器 ${name}，现在听到的是原声`,
      en: `The content encoder ${name} is missing: you hear the original voice`,
    },
    fixHint: {
      zh: `把 ${name} 放进音色模型的文件夹，再导入一次`,
      en: `Put ${name} into the folder of the voice model, and import that again`,
    },
  };
};

export const notAgreed = (name: string): Remark => ({
  code: 'voice.consent',
  severity: 'warn',
  message: {
    zh: `“${name}”的声音要等你确认可以用，现在听到的是原声`,
    en: `The voice “${name}” waits for your agreement to its use: you hear the original voice`,
  },
});

export const failedVoice = (name: string, { zh, en }: Remark['message']): Remark => ({
  code: VOICE_FAILED,
  severity: 'error',
  message: { zh: `“${name}”：${zh}`, en: `“${name}”: ${en}` },
});
