import type { AiSettingsChange, AiStatus, ModelRef, ProviderInfo } from '@lumivane/core/channels';
import { useEffect } from 'react';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

interface ModelsState {
  /** Nothing until it has been asked for and has arrived. */
  status?: AiStatus;
  providers: ProviderInfo[];
  /** Why the status could not be had, such as a locked keychain. */
  error?: string;
  /** What the user chose last in any list of models. */
  lastPicked?: ModelRef;
}

export const useModels = create<ModelsState>(() => ({ providers: [] }));

export const modelService = () => useAppStore.getState().platform?.ai;

let latest: Promise<AiStatus | undefined> | undefined;

/** Asks anew, and from then on keeps the store fresh. A failure is put into the store. */
export function loadModels(): Promise<AiStatus | undefined> {
  const ai = modelService();
  if (!ai) return Promise.resolve(undefined);
  if (!latest) ai.onModelsChanged(() => void loadModels());
  const asking: Promise<AiStatus | undefined> = Promise.all([ai.status(), ai.catalog()]).then(
    ([status, providers]) => {
      if (latest === asking) useModels.setState({ status, providers, error: undefined });
      return status;
    },
    (error) => {
      if (latest === asking) useModels.setState({ error: cleanErrorText(error) });
      return undefined;
    },
  );
  latest = asking;
  return asking;
}

/** The status, which is asked for when it is first needed. */
export function useAiStatus(): AiStatus | undefined {
  useEffect(() => {
    if (!latest) void loadModels();
  }, []);
  return useModels((state) => state.status);
}

/** Shows at once; a failure is told and takes the change back. */
export async function changeAiSettings(change: AiSettingsChange): Promise<void> {
  const { status } = useModels.getState();
  const fields = Object.entries({ ...status?.settings, ...change }).filter(([, value]) => value !== null);
  if (status) useModels.setState({ status: { ...status, settings: Object.fromEntries(fields) } });
  try {
    await modelService()?.setSettings(change);
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
    await loadModels();
  }
}

export const notePickedModel = (lastPicked: ModelRef | undefined): void => useModels.setState({ lastPicked });
