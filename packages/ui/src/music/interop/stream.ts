import { tx } from '@lumivane/core/i18n';
import { REFUSALS, type SyncStreamStatus } from '@lumivane/core/music';
import { create } from 'zustand';
import { currentProject, tryProjectTool } from '../session/index.ts';

export interface StreamOptions {
  /** 0 leaves it to the engine. */
  port: number;
  fps: string;
  /** Positions a second. */
  hz: number;
  /** The port for OSC; 0 sends none. */
  osc: number;
  /** With the places where recordings begin to sound. */
  transients: boolean;
}

interface SyncStream {
  opts: StreamOptions;
  on: boolean;
  busy: boolean;
  copied: boolean;
  error: string | null;
  url: string | null;
  /** The options in force. */
  active: StreamOptions | null;
  connections: NonNullable<SyncStreamStatus['connections']>;
  counters: SyncStreamStatus['counters'] | null;
  number: number | null;
}

export const useSyncStream = create<SyncStream>()(() => ({
  opts: { port: 0, fps: '25', hz: 20, osc: 0, transients: false },
  on: false,
  busy: false,
  copied: false,
  error: null,
  url: null,
  active: null,
  connections: [],
  counters: null,
  number: null,
}));

/** Asks the engine how the stream does: it ends by itself with the song, or with the engine. */
export async function refreshSyncStream(): Promise<void> {
  const project = currentProject();
  const answer = await tryProjectTool('tessik_sync_stream', {});
  if (!answer?.ok || currentProject() !== project || useSyncStream.getState().busy) return;
  const { enabled: on, number = null, connections = [], counters = null } = answer.r;
  useSyncStream.setState((known) => {
    // Another window may have begun anew.
    const isSame = on && known.number === number;
    const { url, active } = isSame ? known : { url: null, active: null };
    return { on, url, active, number, connections, counters };
  });
}

/** Switches the live stream; `renewToken` shuts out who knows the old address. */
export async function setSyncStream(on: boolean, renewToken = false): Promise<void> {
  const { opts } = useSyncStream.getState();
  useSyncStream.setState({ busy: true, copied: false, error: null });
  const answer = await tryProjectTool('tessik_sync_stream', { on, ...opts, renewToken });
  if (!answer?.ok) {
    const taken = answer?.code === REFUSALS.portTaken;
    const message = taken ? tx('端口 {p} 已被占用，改用「自动」或换一个', { p: opts.port }) : answer?.message;
    useSyncStream.setState({ busy: false, error: message ?? null });
    return;
  }
  const { enabled, url = null, number = null } = answer.r;
  useSyncStream.setState({
    ...{ busy: false, on: enabled, number },
    ...{ url: enabled ? url : null, active: enabled ? opts : null },
  });
  await refreshSyncStream();
}
