/*
 * Pins down what `cleanErrorText` makes of raw messages: it drops the call's prefix, explains
 * error codes and translates known Chinese sentences. The language is shared by the tests, and
 * Chinese is expected at the start of each.
 */
import { setLang } from '@lumivane/core/i18n';
import { expect, it, onTestFinished } from 'vitest';
import { cleanErrorText } from './error-text.ts';

it('says in words why a server was not reached', () => {
  // Registered before the first check, so that a failing one can't leave English to the later
  // tests.
  onTestFinished(() => setLang('zh'));
  expect(cleanErrorText('连不上网盘：ECONNREFUSED')).toContain('：ECONNREFUSED（对方拒绝了连接');
  setLang('en');
  expect(cleanErrorText('Can’t reach it: EAI_AGAIN')).toContain(': EAI_AGAIN (there is no network');
});

it('tells in this page’s language what a computer says in Chinese', () => {
  onTestFinished(() => setLang('zh'));
  const said = new Error('Error invoking remote method: 找不到书库文件夹 /media/图书。它所在的磁盘接上了吗？');
  expect(cleanErrorText(said)).toContain('找不到书库文件夹 /media/图书');
  setLang('en');
  expect(cleanErrorText(said)).toBe('The library folder /media/图书 can’t be found. Is its disk connected?');
  expect(cleanErrorText('书库没能打开')).toBe('The library could not be opened');
  // An unknown sentence comes back unchanged, even in English.
  expect(cleanErrorText('别的话')).toBe('别的话');
});

it('says in words what the system means, and of which file', () => {
  const said = (text: string) => cleanErrorText(`Error invoking remote method: Error: ${text}`);
  expect(said("ENOSPC: no space left on device, write '/a'")).toBe('磁盘满了，请腾出一些空间');
  expect(said("ENOENT: no such file or directory, open '/a b'")).toBe('文件不在了（可能被移动或删除）：/a b');
  // For a missing `.partial` file the folder is named, not the file.
  expect(said("ENOENT: no such file or directory, open '/usb/.a.md.12.3.partial'")).toBe('找不到这个文件夹：/usb');
  expect(said('EEXIST: file already exists, mkdir')).toBe('已经有同名的文件或文件夹');
  // Without a wording of its own, a code keeps the system's text.
  expect(said('EXDEV: cross-device link not permitted, rename')).toMatch(/^EXDEV/);
});
