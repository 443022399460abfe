/*
 * Joins the model core to the app: the data folder, the credential store, the keychain, the
 * windows and the sign-in.
 */
import { join } from 'node:path';
import { type AiPorts, createAiCore } from '@lumivane/ai/models';
import { tx } from '@lumivane/core/i18n';
import { getFolder, openOutside } from '@lumivane/runtime';
import { broadcast } from '../channels/index.ts';
import { keychain } from '../keychain/index.ts';
import { looksByItself } from '../looks/index.ts';
import { EncryptedStore } from './credentials.ts';
import { modelFiles } from './files.ts';
import { createSignIn } from './sign-in.ts';

const keys = keychain((reason) =>
  reason === 'locked'
    ? tx('系统钥匙串锁着或拒绝了访问。请解锁后重试；已保存的 key 和登录都没有动')
    : tx('找不到系统钥匙串，已保存的 key 和登录要靠它才能读出。请启动钥匙串服务后重试；它们都没有动'),
);

export type ModelService = ReturnType<typeof createModelService>;

export function createModelService(local: AiPorts['local']) {
  const folder = getFolder('userData');
  // One store serves the whole service. A second one on the same file would have its own queue and
  // its own loaded map, and could overwrite changes made here.
  const credentials = new EncryptedStore(join(folder, 'credentials.bin'), keys);
  const core = createAiCore({
    ...modelFiles(folder),
    credentials,
    fetch,
    env: process.env,
    local,
    looksByItself,
    onModelsChanged: () => broadcast('ai:models-changed'),
  });
  return {
    ...core,
    signIn: createSignIn({ login: core.login, openInBrowser: openOutside }),
    // A function, since the answer changes with loads and saves; a value taken here would stay
    // false.
    hasLostCredentials: () => credentials.isUnreadable,
  };
}
