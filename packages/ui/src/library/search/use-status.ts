import type { SemStatus } from '@lumivane/core/channels';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

/** The state of the main process's search; undefined until it is known, and where there is none. */
export function useSemanticStatus() {
  const semantic = useAppStore((app) => app.platform?.semantic);
  const [status, setStatus] = useState<SemStatus>();
  useEffect(() => {
    semantic?.status().then(setStatus, (error) => useAppStore.getState().showToast(cleanErrorText(error)));
    return semantic?.onStatus(setStatus);
  }, [semantic]);
  return [status, setStatus] as const;
}
