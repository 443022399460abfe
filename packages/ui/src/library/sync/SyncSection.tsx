/*
 * Shows how syncing is set up and how it is going. The status is read from the app's sync once at
 * mount and again at each change it reports, and everything below renders from that one snapshot.
 * The controls hold no values of their own: they send `configure` calls, and the screen moves when
 * the next status arrives. Run and schedule rows appear only once the configured provider is set
 * up, while the connection form is there from the first status on.
 */
import './sync.css';
import type { SyncProvider, SyncStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { PickerRow, Section, SwitchRow } from '../../kit/controls/index.ts';
import { CLOUD_NAMES, CloudConnection, DavConnection, type Sync } from './connections.tsx';
import { syncErrorText } from './names.ts';
import { RunRows } from './RunRows.tsx';

/**
 * A cloud counts by `connected` alone, so an expired sign-in still keeps the run and schedule rows
 * on screen.
 */
const isSetUp = ({ provider, url, user, hasPassword, clouds }: SyncStatus): boolean =>
  provider === 'webdav' ? Boolean(url && user && hasPassword) : clouds[provider].connected;

function Schedule({ sync, status, onError }: { sync: Sync; status: SyncStatus; onError(error: unknown): void }) {
  // The current interval is added so that the picker can show it: 15 gives 5, 10, 15, 30, 60,
  // while 10 is dropped as a duplicate. The comparator is needed because a plain sort compares
  // numbers as text and would put 5 after 30.
  const minutes = [...new Set([5, 10, 30, 60, status.everyMin])].sort((a, b) => a - b);
  return (
    <>
      <SwitchRow
        label={tx('自动同步')}
        note={tx('打开 Lumivane 时、改动之后不久，再加上定时')}
        checked={status.auto}
        onChange={(auto) => sync.configure({ auto }).catch(onError)}
      />
      <PickerRow
        label={tx('同步间隔')}
        value={String(status.everyMin)}
        options={minutes.map((n) => ({ value: String(n), label: tx('每隔 {n} 分钟', { n }) }))}
        disabled={!status.auto}
        onChange={(everyMin) => sync.configure({ everyMin: Number(everyMin) }).catch(onError)}
      />
    </>
  );
}

/** Which remote the library is kept in step with, and how that is going. */
export default function SyncSection() {
  const sync = useAppStore((app) => app.platform?.sync);
  const [status, setStatus] = useState<SyncStatus>();
  // Looking at another provider leaves the running sync as it is, until that one is connected.
  const [picked, setPicked] = useState<SyncProvider>();
  const showError = (error: unknown) => useAppStore.getState().showToast(syncErrorText(error));
  // biome-ignore lint/correctness/useExhaustiveDependencies: showError reads nothing that changes
  useEffect(() => {
    // Answers may arrive out of order. If read 2 answers before read 1, the late answer of 1 no
    // longer equals `latest` and is dropped.
    let latest = 0;
    function read(): void {
      const own = ++latest;
      sync?.status().then((status) => own === latest && setStatus(status), showError);
    }
    read();
    return sync?.onChanged(read);
  }, [sync]);
  if (!sync || !status) return null;

  // Until something is picked, the form follows the configured provider. The cloud form is keyed
  // by this value, so going from one cloud to another starts with no leftover edits.
  const shown = picked ?? status.provider;
  const providers = Object.entries({ webdav: 'WebDAV', ...CLOUD_NAMES }).map(([value, label]) => ({
    value: value as SyncProvider,
    label,
  }));
  return (
    <>
      {isSetUp(status) && (
        <Section title={tx('同步')}>
          <RunRows sync={sync} status={status} onError={showError} />
          <Schedule sync={sync} status={status} onError={showError} />
        </Section>
      )}
      <Section
        title={tx('网盘')}
        note={
          <>
            {tx(
              '每台电脑连同一个网盘、同一个文件夹，书库就会一样；Zarize 的对话留在各自的电脑上。登录信息加密保存在这台电脑上。',
            )}{' '}
            {status.keyStorage === 'file' && tx('这里没有系统钥匙串可用，能读你文件的人或程序也能解开它。')}
          </>
        }
      >
        <PickerRow label={tx('同步到')} value={shown} options={providers} onChange={setPicked} />
        {shown === 'webdav' ? (
          <DavConnection sync={sync} status={status} />
        ) : (
          <CloudConnection key={shown} id={shown} sync={sync} status={status} />
        )}
      </Section>
    </>
  );
}
