import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getLang, tx } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { loadConfig, saveConfig } from '../config/index.ts';
import { saveFile } from '../save/index.ts';

export { guideSection } from './sections.ts';

const guidePath = () => join(getFolder('userData'), '使用说明.md');
const sha1 = (text: string) => createHash('sha1').update(text).digest('hex');

/** The help page shows the keys in force for `{{id mac other}}`; here the standard ones of this system stand in. */
async function shippedGuide(lang: 'zh' | 'en'): Promise<string> {
  const text = await readFile(new URL(`../../../packages/core/guide/all.${lang}.md`, import.meta.url), 'utf8');
  return text.replace(/\{\{[\w.]+ (\S+?)(?: (\S+?))?\}\}/g, (_, mac: string, other: string = mac) =>
    process.platform === 'darwin' ? `\`${mac.replace('Mod', 'Cmd')}\`` : `\`${other.replace('Mod', 'Ctrl')}\``,
  );
}

/** Keeps the user's copy of the guide up to date, unless they have edited it. */
export async function ensureGuide(): Promise<void> {
  try {
    const shipped = await shippedGuide('zh');
    const copy = await readFile(guidePath(), 'utf8').catch((error) =>
      error.code === 'ENOENT' ? null : Promise.reject(error),
    );
    const { guideSha } = loadConfig();
    if (copy !== shipped) {
      if (copy !== null && sha1(copy) !== guideSha) return;
      await saveFile(guidePath(), shipped);
    }
    if (guideSha !== sha1(shipped)) saveConfig({ ...loadConfig(), guideSha: sha1(shipped) });
  } catch (error) {
    console.error(tx('写使用说明失败：'), error);
  }
}

/** The guide as agents read it: in Chinese the user's copy, else the English one. */
export function readGuide(): Promise<string> {
  if (getLang() !== 'zh') return shippedGuide('en');
  return readFile(guidePath(), 'utf8').catch(() => shippedGuide('zh'));
}
