/*
 * Builds the transfer service from the core's dependencies, the shell registry and stores in the
 * hub's folder.
 */
import { setTimeout } from 'node:timers/promises';
import type { ShellId } from '@lumivane/core/channels';
import { hubPath } from '../folder/index.ts';
import { privacyStore } from '../privacy/index.ts';
import { envFor, registry, shellModels } from '../shells/index.ts';
import { createLineageStore, createTransfer, createTransferStore, type TransferDeps } from '../transfer/index.ts';

const MODEL_LIST_MS = 3000;

async function defaultModel(id: ShellId): Promise<string | undefined> {
  // After three seconds the race yields undefined, and so does the function. The unreferenced
  // timer does not keep the process alive.
  const list = await Promise.race([shellModels(id), setTimeout(MODEL_LIST_MS, undefined, { ref: false })]);
  const resolved = list?.models.find((model) => model.id === 'default')?.resolved;
  // Without a resolved `default` entry, the model flagged as default counts, but never the alias
  // `default` itself.
  return resolved ?? list?.models.find((model) => model.default && model.id !== 'default')?.id;
}

export function hubTransfer(deps: Pick<TransferDeps, 'base' | 'shell' | 'exclusive' | 'leftShell' | 'privacy'>) {
  // With the first variable set but the second missing, `Number(undefined)` is NaN, which fails
  // `cap > 0`, so no cap is passed.
  const cap = process.env.KQ_USER_DATA ? Number(process.env.KQ_KVR_HANDOFF_CAP) : 0;
  return createTransfer({
    ...{ ...deps, registry, envFor, defaultModel, ...(cap > 0 && { handoffCap: cap }) },
    privacyBlock: () => privacyStore().get().block,
    store: createTransferStore(hubPath('corvash-transfers.json')),
    lineage: createLineageStore({
      lineage: hubPath('corvash-lineage.json'),
      pending: hubPath('corvash-handoffs.json'),
      records: hubPath('corvash-records.json'),
    }),
  });
}
