import type { AvailableModel } from '@lumivane/core/channels';
import { useEffect, useState } from 'react';
import { useAiStatus } from '../../agents/models/index.ts';
import { askHost, LOCAL_HOST, useHostOfBot } from '../store/index.ts';

type Offered = Pick<AvailableModel, 'provider' | 'id' | 'name' | 'levels'> & { group?: string };

interface Catalog {
  models?: readonly Offered[];
  /** What Zarize works with there, and so does a bot that has no model of its own. */
  defaultModel?: Omit<Offered, 'levels'> & Partial<Offered>;
  defaultEffort?: string;
}

/** The models that are set up on the computer which runs the bot. */
export function useBotModels(botId: string): Required<Pick<Catalog, 'models'>> & Catalog {
  const host = useHostOfBot(botId);
  const here = useAiStatus()?.available;
  const [catalog, setCatalog] = useState<Catalog>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: another set of models may bring another one to follow
  useEffect(() => {
    askHost(host, 'catalog.get').then(
      (found) => setCatalog(found as Catalog),
      () => {},
    );
  }, [host, here]);
  return { ...catalog, models: (host === LOCAL_HOST ? here : catalog.models) ?? [] };
}
