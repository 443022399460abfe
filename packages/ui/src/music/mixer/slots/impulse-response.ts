import type { EffectNode } from '@lumivane/core/music';
import { useAppStore } from '../../../frame/app/index.ts';
import { reportMusicError } from '../../session/index.ts';

/** An effect that plays a recorded response. */
export type ResponseNode = Extract<EffectNode, { type: 'custom' }>;

export const canPickResponse = (): boolean => useAppStore.getState().platform?.music?.deliver !== undefined;

/** The effect with a response that the user chooses; undefined when none was chosen. */
export async function withPickedResponse(node: ResponseNode): Promise<ResponseNode | undefined> {
  const picked = await useAppStore.getState().platform?.music?.deliver?.pickFiles('ir').catch(reportMusicError);
  return picked?.[0] ? { ...node, irPath: picked[0] } : undefined;
}
