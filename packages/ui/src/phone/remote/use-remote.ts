import type { RemoteStatus } from '@lumivane/core/channels';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

/** The computer's remote access as it is now, and a way to ask for something whose failure is then shown. */
export function useRemote() {
  const remote = useAppStore((app) => app.platform!.remoteHost!);
  const showToast = useAppStore((app) => app.showToast);
  const [status, setStatus] = useState<RemoteStatus>();
  const [busy, setBusy] = useState(false);

  async function ask<T>(request: Promise<T>): Promise<T | undefined> {
    setBusy(true);
    try {
      return await request;
    } catch (error) {
      showToast(cleanErrorText(error));
    } finally {
      setBusy(false);
    }
  }

  useEffect(() => {
    const read = () => void remote.status().then(setStatus, (error) => showToast(cleanErrorText(error)));
    read();
    return remote.onChanged(read);
  }, [remote, showToast]);

  /** For requests that answer with the new status. */
  const change = (request: Promise<RemoteStatus>) =>
    void ask(request).then((next) => {
      if (next) setStatus(next);
    });
  return { remote, status, busy, ask, change, showToast };
}

export type RemoteView = ReturnType<typeof useRemote>;
