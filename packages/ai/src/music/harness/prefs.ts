import { mt } from '@lumivane/core/i18n';

/** What the engine's stages are told of this application, in the place of their own sentences about a host. */
export const lumivanePrefs = (): { overrides: Record<string, string> } => ({
  overrides: {
    blueprint: mt(
      '骨架可能是用户自己定的：已有的段落和轨道只补不换。',
      'The outline may be the user’s own: add to the sections and tracks that are there, never replace them.',
    ),
    export: mt(
      '导出的文件放在工程文件夹里，告诉用户文件名。',
      'Exports go into the project folder; tell the user the names of the files.',
    ),
  },
});
