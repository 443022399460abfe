import { approvalInfo, configs } from '../../guard/index.ts';
import type { GateVerdict } from '../../remote/index.ts';
import { loadCorvash } from '../loading.ts';
import { asks } from '../questions/index.ts';
import { kvrPhoneGate } from './gate.ts';

/** The gate over this computer's conversations. */
export async function phoneGate(): Promise<(channel: string, args: unknown[]) => GateVerdict | undefined> {
  const { corvashKnows } = await loadCorvash();
  const ctx = {
    isKvr: (sid: string) => configs.get(sid)?.engine === 'harness' || corvashKnows(sid),
    cardOf: approvalInfo,
    askOf: (sid: string, id: string) => asks.pending(sid).find((card) => card.id === id) ?? null,
  };
  return (channel, args) => kvrPhoneGate(channel, args, ctx);
}
