import type { HubMcp } from '../mcp/index.ts';
import type { PhoneHost } from '../reminders/index.ts';
import type { DudorReader } from '../transfer/index.ts';

/** What other features hand to the hub. */
export const ports: { dudorHistory: DudorReader; phone?: PhoneHost; endpoint?: HubMcp } = {
  dudorHistory: async () => [],
};
