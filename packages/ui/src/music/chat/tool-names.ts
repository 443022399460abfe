import { translated } from '@lumivane/core/i18n';
import { registerToolView } from '../../agents/thread/index.ts';
import { musicClient } from '../session/index.ts';

/** The chat shows the engine's tools under the names that the engine gives them. */
export function nameMusicTools(): void {
  const client = musicClient();
  const named = client.whenReady().then(async () => {
    const { tools } = await (client.supports('agent.specs') ? client.agentSpecs() : client.toolSpecs());
    for (const { name, label } of tools) registerToolView(name, { label: () => translated(label) });
  });
  // Another engine may have no names to give.
  named.catch(() => {});
}
