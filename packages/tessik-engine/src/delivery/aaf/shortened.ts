import { basename } from 'node:path';
import { REFUSALS } from '@lumivane/core/music';
import { refusal } from '../../engine/index.ts';

/** Somebody has changed a recording that was just being read. */
export const shortened = (path: string) =>
  refusal(
    REFUSALS.fileFormat,
    `导出的时候，这段录音变短了，请再导出一次：${basename(path)}`,
    `This recording has become shorter during the export: export once more: ${basename(path)}`,
  );
