import type { McpRow } from '@lumivane/core/channels';
import { useCallback, useEffect, useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';

export type McpBridge = NonNullable<NonNullable<Platform['agent']>['mcp']>;

const POLL_MS = 5000;
/** While a server is starting. */
const QUICK_POLL_MS = 500;

export const useMcp = (): McpBridge => useAppStore((app) => app.platform!.agent!.mcp!);

export const toastError = (error: unknown): void => useAppStore.getState().showToast(cleanErrorText(error));

/** The servers, kept current while the page is visible. Starts none by itself; nothing until the first answer. */
export function useMcpRows() {
  const mcp = useMcp();
  const [rows, setRows] = useState<McpRow[]>();
  const latest = useRef(0);

  const reload = useCallback(async () => {
    const asked = ++latest.current;
    const answer = await mcp.list(false).catch(() => undefined);
    if (answer && asked === latest.current) setRows(answer);
  }, [mcp]);

  /** Connects all that are on. */
  const probe = useCallback(() => {
    mcp.list(true).then(reload, toastError);
    return reload();
  }, [mcp, reload]);

  const period = rows?.some((row) => row.connecting) ? QUICK_POLL_MS : POLL_MS;
  useEffect(() => {
    void reload();
    const timer = setInterval(() => document.hidden || reload(), period);
    return () => clearInterval(timer);
  }, [reload, period]);

  return { rows, reload, probe };
}

/** A token connector counts before it has ever been tried. */
export const needsSignIn = (row: McpRow): boolean =>
  row.enabled && (row.needsAuth || (row.source === 'app' && row.signIn.includes('token') && !row.loggedIn));
