import type { PickedFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { Platform } from '@lumivane/ui/kit/platform';
import { IdbFS } from './idb-fs.ts';
import { replayMusic } from './replay-music.ts';

const importable =
  '.pdf,.epub,.md,.markdown,.html,.htm,.py,.ipynb,.cpp,.cc,.cxx,.c,.h,.hpp,.hh,.hxx,.tex,audio/*,video/*';

/** Asks for files of this device. */
export function pickFiles(): Promise<PickedFile[]> {
  const input = document.createElement('input');
  input.type = 'file';
  input.multiple = true;
  input.accept = importable;
  return new Promise((resolve, reject) => {
    input.addEventListener('change', () => {
      const files = [...(input.files ?? [])].map(async (file) => ({ name: file.name, data: await file.bytes() }));
      Promise.all(files).then(resolve, reject);
    });
    input.addEventListener('cancel', () => resolve([]));
    input.click();
  });
}

const vaultName = async (): Promise<string> => tx('浏览器预览书库');

/** The platform of a plain browser tab: a library in the browser's own database, and nothing of the computer. */
export const webPlatform = (): Platform => ({
  os: /mac/i.test(navigator.platform) ? 'mac' : 'win',
  shell: 'web',
  fs: new IdbFS(),
  currentVault: vaultName,
  chooseVault: vaultName,
  openFiles: pickFiles,
  music: replayMusic(),
});

/** The phone app's page. In a plain browser, which gives no `native` members, the app's own calls do nothing. */
export function phoneShell(platform: Platform, native: Partial<Platform>): Platform {
  const nothing = async () => {};
  const { music: _, ...shared } = platform;
  return {
    ...shared,
    shell: 'mobile',
    os: 'linux',
    statusBar: () => {},
    webPane: {
      open: nothing,
      setRect: nothing,
      setVisible: nothing,
      load: nothing,
      back: nothing,
      forward: nothing,
      reload: nothing,
      close: nothing,
      setDesktop: nothing,
      setSiteModes: nothing,
      exec: async () => null,
      on: () => () => {},
    },
    ...native,
  };
}
