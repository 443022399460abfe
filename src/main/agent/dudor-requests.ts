import type { Message } from '@lumivane/ai/messages';
import { handle } from '../channels/index.ts';
import { refuseWhileBusy } from './turns/index.ts';

const pi = () => import('../pi/index.ts');
const dudor = () => import('./dudor/index.ts');

export function registerDudorRequests(): void {
  handle('agent:proInfo', async () => {
    const { proAvailable, proInstalled, proExtensions } = await pi();
    return { available: proAvailable(), installed: proInstalled(), extensions: proExtensions() };
  });
  handle('agent:proInstall', async () => void (await (await pi()).proInstall()));
  handle('agent:proExtension', async (_, id, on) => (await pi()).setProExtension(String(id), Boolean(on)));
  handle('agent:proCommands', async (_, sid) => (await pi()).proCommands(sid));
  handle('agent:proTree', async (_, sid) => (await dudor()).tree(sid));
  handle('agent:proFork', async (_, from, to, targets) => (await dudor()).fork(from, to, targets ?? []));
  handle('agent:proRewind', async (_, sid, targets, view, recap) => {
    refuseWhileBusy(sid);
    return (await dudor()).rewind(sid, targets ?? [], { view, recap: recap as Message[] | undefined });
  });
  handle('agent:proSwitchBranch', async (_, sid, tip, view) => {
    refuseWhileBusy(sid);
    return (await dudor()).switchBranch(sid, tip, view);
  });
}
