// Corvash, the hub for outside coding shells. Its machinery loads on first use.
import { handle } from '../channels/index.ts';
import { registerPrivacyRequests } from './privacy-requests.ts';

export function registerCorvash(): void {
  registerPrivacyRequests();
  handle('corvash:catalog', async () => {
    const [{ catalogOf }, { registry }] = await Promise.all([
      import('./adapter/index.ts'),
      import('./shells/index.ts'),
    ]);
    return catalogOf(registry);
  });
}
