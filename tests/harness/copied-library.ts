import { setFolder } from '@lumivane/runtime';
import { saveConfig } from '../../src/main/config/index.ts';
import { folderWith } from './folder.ts';

/**
 * A data folder that knows a library and a copy of it, and the conversation of both: since it was copied, it has had these
 * messages. Gives what opens the one and the other.
 */
export function copiedLibrary(...messages: object[]) {
  const files = { '.vibe/.ai/chats/abc.json': JSON.stringify({ id: 'abc', messages }) };
  const [first, copy] = [folderWith(files), folderWith(files)];
  const libraries = [
    { path: first, folder: '', mark: '' },
    { path: copy, folder: '', mark: '~1' },
  ];
  setFolder('userData', folderWith({ 'libraries.json': JSON.stringify({ libraries }) }));
  const opening = (vaultPath: string) => () => saveConfig({ vaultPath });
  saveConfig({ vaultPath: first });
  return { sid: '.vibe::abc', copy, openFirst: opening(first), openCopy: opening(copy) };
}
