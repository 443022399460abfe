import type { AvailableModel } from '@lumivane/core/channels';
import { useEffect, useState } from 'react';
import { useAiStatus } from '../../agents/models/index.ts';
import { askHost, LOCAL_HOST, useHostOfBot } from '../store/index.ts';

type Offered = Pick<AvailableModel, 'provider' | 'id' | 'name' | 'levels'>;

/** The models that are set up on the computer which runs the bot. */
export function useBotModels(botId: string): readonly Offered[] {
  const host = useHostOfBot(botId);
  const here = useAiStatus()?.available;
  const [there, setThere] = useState<readonly Offered[]>([]);
  useEffect(() => {
    if (host === LOCAL_HOST) return;
    askHost(host, 'catalog.get').then(
      (catalog) => setThere((catalog as { models?: Offered[] }).models ?? []),
      () => {},
    );
  }, [host]);
  return (host === LOCAL_HOST ? here : there) ?? [];
}
