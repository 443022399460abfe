import { extname, isAbsolute } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import type { FileFilter, OpenDialog, SaveDialog } from '@lumivane/runtime';

const several = (name: string, ...extensions: string[]): OpenDialog => ({
  multiple: true,
  filters: [{ name, extensions }],
});
const one = (name: string, ...extensions: string[]): OpenDialog => ({ filters: [{ name, extensions }] });

const PICKS: Record<string, OpenDialog> = {
  audio: several('Audio', 'wav', 'wave', 'flac', 'aif', 'aiff', 'aifc', 'caf', 'mp3', 'm4a', 'ogg', 'opus'),
  image: one('Image', 'png', 'jpg', 'jpeg'),
  ustx: one('OpenUtau', 'ustx'),
  ir: one('Impulse response', 'wav', 'wave'),
  amp: one('Amp model', 'nam'),
  wav: several('WAV', 'wav', 'wave'),
  subtitle: several('Subtitles', 'srt', 'vtt', 'lrc'),
  folder: { folders: true },
  json: several('JSON', 'json'),
};

/** Files of which few people know that the effect needs one. */
const TITLES: Record<string, () => string> = {
  ir: () => tx('选择脉冲响应（WAV 文件）'),
  amp: () => tx('选择箱头模型（.nam 文件）'),
};

/** The dialog for choosing files of a kind; null for a kind that has none. */
export function pickOptions(kind: unknown): OpenDialog | null {
  if (typeof kind !== 'string' || !Object.hasOwn(PICKS, kind)) return null;
  const title = TITLES[kind]?.();
  return { ...PICKS[kind], ...(title && { title }) };
}

const MIDI: FileFilter = { name: 'MIDI', extensions: ['mid', 'midi'] };

function stemOf(name: string): string {
  const last = name.split(/[\\/]/).at(-1) ?? '';
  const stem = last.slice(0, last.length - extname(last).length);
  return [...stem.replace(/[\u0000-\u001f<>:"|?*]/g, '_').trim()].slice(0, 80).join('');
}

/** The dialog for saving a file of a kind. */
export function saveOptions(kind: unknown, suggested?: unknown): SaveDialog | null {
  if (kind !== 'midi') return null;
  const stem = typeof suggested === 'string' ? stemOf(suggested) : '';
  return { defaultPath: `${stem || 'analysis'}.mid`, filters: [MIDI] };
}

/** The chosen path with the ending that its kind has. */
export function savedPath(kind: unknown, chosen: unknown): string | null {
  if (kind !== 'midi' || typeof chosen !== 'string' || !isAbsolute(chosen)) return null;
  return /\.midi?$/i.test(extname(chosen)) ? chosen : `${chosen}.mid`;
}

/** Whether the dialog could not ask about replacing, since the path has got its ending afterwards. */
export const needsReplaceAsk = (chosen: string, path: string | null, exists: (path: string) => boolean): boolean =>
  path !== null && path !== chosen && exists(path);
