import { isRecord } from '@lumivane/core/formats';
import { handle } from '../channels/index.ts';
import { isText } from './chat-requests.ts';

const privacy = () => import('./privacy/index.ts');

export function registerPrivacyRequests(): void {
  handle('corvash:privacyGet', async () => (await privacy()).privacyStore().get());
  handle('corvash:privacySet', async (_, change) =>
    (await privacy()).privacyStore().set(isRecord(change) ? change : {}),
  );
  handle('corvash:privacyPending', async (_, sid) => (await privacy()).privacyGate.pending(sid ?? undefined));
  handle('corvash:privacyDecide', async (_, answer) => {
    const { sid, gate, choice } = Object(answer);
    const result =
      isText(sid, 200) && isText(gate, 100) ? (await privacy()).privacyGate.decide(sid, gate, choice) : 'bad';
    return result === 'ok' ? { ok: true as const } : { ok: false as const, reason: result };
  });
}
