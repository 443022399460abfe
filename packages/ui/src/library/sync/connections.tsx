/*
 * Holds the forms that connect the library to a WebDAV server or to a cloud drive. Each form keeps
 * only what the user has changed and lays it over the saved status, so untouched fields follow the
 * status. Saving, testing, connecting and disconnecting go through one attempt per form, which
 * blocks a second request and turns the result into a line of text. Edits are dropped only after a
 * request succeeds, so a failure leaves the typed text in place.
 */
import type { Api } from '@lumivane/core/capabilities';
import { type CloudId, cloudRedirect, type SyncStatus } from '@lumivane/core/channels';
import { hasCode } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import { type InputHTMLAttributes, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { ConfirmDialog } from '../../kit/controls/index.ts';
import { formatSyncTime } from './sync-time.ts';

export type Sync = Api['sync'];

/**
 * The provider picker lists these in the order written here, after WebDAV.
 */
export const CLOUD_NAMES: Record<CloudId, string> = {
  dropbox: 'Dropbox',
  gdrive: 'Google Drive',
  onedrive: 'OneDrive',
};

/** Where the user registers an application of their own, and what to choose there. */
const REGISTRATION: Record<CloudId, { address: string; steps(redirect: string): string }> = {
  dropbox: {
    address: 'https://www.dropbox.com/developers/apps',
    steps: (redirect) =>
      tx(
        '新建一个 App folder 类型的应用，在 Permissions 里勾上 files.content.read 和 files.content.write，把 {redirect} 加进 Redirect URIs。App key 就是应用 ID。',
        { redirect },
      ),
  },
  gdrive: {
    address: 'https://console.cloud.google.com/apis/credentials',
    // Takes no redirect, unlike the other two, because this text has no place for one.
    steps: () =>
      tx(
        '新建项目并启用 Google Drive API，再建一个「桌面应用」类型的 OAuth 客户端，把它的 ID 和密钥填在这里。应用在「测试」状态时，授权只管七天。',
      ),
  },
  onedrive: {
    address: 'https://entra.microsoft.com',
    steps: (redirect) =>
      tx(
        '在「应用注册」里新建一个应用，帐户类型选包括个人帐户的那一项，平台选「移动和桌面应用程序」，重定向 URI 填 {redirect}。「应用程序(客户端) ID」就是应用 ID。',
        { redirect },
      ),
  },
};

interface ConnectionProps {
  sync: Sync;
  status: SyncStatus;
}

type FieldProps = { label: string; onText(text: string): void } & InputHTMLAttributes<HTMLInputElement>;

/**
 * Attributes from the caller come after the defaults and can override them, but `onChange` comes
 * last, so typed text reaches the caller only through `onText`.
 */
function Field({ label, onText, ...input }: FieldProps) {
  return (
    <label className="sync-field">
      <span>{label}</span>
      <input
        className="text-input"
        autoComplete="off"
        spellCheck={false}
        {...input}
        onChange={(event) => onText(event.currentTarget.value)}
      />
    </label>
  );
}

/**
 * One request at a time, and what came of it: the text that it resolves to, or its error. The buttons that send one are
 * `aria-disabled` while it runs: a disabled one would lose the focus to its neighbour.
 */
function useAttempt() {
  // Empty means idle with nothing to say. Starting replaces the whole object, so the former
  // outcome disappears while a request runs.
  const [state, setState] = useState<{ busy?: boolean; text?: string | undefined; failed?: boolean }>({});
  // Failures of `work` end up in the state and are not thrown on, which is why the submit handlers
  // can drop the promise.
  async function attempt(work: () => Promise<unknown>, success?: string): Promise<void> {
    // `aria-disabled` does not stop clicks or a submit with Enter, so the second request has to be
    // refused here.
    if (state.busy) return;
    setState({ busy: true });
    try {
      await work();
      // Without a `success` text the state holds no text either, and a finished save shows no
      // outcome line.
      setState({ text: success });
    } catch (error) {
      // Cancelling is the user's own choice, so it goes back to idle and shows no error.
      setState(hasCode(error, 'cancelled') ? {} : { text: cleanErrorText(error), failed: true });
    }
  }
  // Role `alert` makes screen readers announce a failure at once, while `status` waits for a
  // pause.
  const outcome = state.text && (
    <p className={state.failed ? 'sync-bad' : 'sync-good'} role={state.failed ? 'alert' : 'status'}>
      {state.text}
    </p>
  );
  return { attempt, busy: state.busy, outcome };
}

/**
 * A test resolves to null when it worked and to a reason when it did not. Throwing the reason lets
 * `attempt` show it like any other error, and keeps `save` from going on.
 */
async function mustWork(test: Promise<string | null>): Promise<void> {
  const reason = await test;
  if (reason !== null) throw new Error(reason);
}

function DisconnectButton({ disabled, onConfirm }: { disabled?: boolean; onConfirm(): void }) {
  const [asking, setAsking] = useState(false);
  return (
    <>
      <button type="button" className="btn s red" disabled={disabled} onClick={() => setAsking(true)}>
        {tx('断开连接')}
      </button>
      {asking && (
        <ConfirmDialog
          title={tx('断开连接')}
          message={tx('这台电脑不再同步，并忘掉登录信息。两边的文件都不会动。')}
          ok={tx('断开连接')}
          danger
          onDone={(confirmed) => {
            // The dialog closes on either answer, before the disconnect starts, so its outcome
            // appears in the form.
            setAsking(false);
            if (confirmed) onConfirm();
          }}
        />
      )}
    </>
  );
}

export function DavConnection({ sync, status }: ConnectionProps) {
  const [edits, setEdits] = useState<{ url?: string; user?: string; password?: string; folder?: string }>({});
  const { attempt, busy, outcome } = useAttempt();
  // Later keys win: a saved folder `Books` with the edit `Lib` gives `Lib`, while the URL still
  // comes from the status. A field cleared to an empty string stays cleared, because its key is
  // present in the edits. The status tells only whether a password is saved, so that field starts
  // empty.
  const { url, user, folder, password = '' } = { ...status, ...edits };
  const given = { provider: 'webdav', url, user, folder, password } as const;
  const isInUse = status.provider === 'webdav' && status.hasPassword;
  // An empty password is enough when one is already saved, as the placeholder tells the user.
  const isComplete = url.trim() !== '' && user !== '' && (password !== '' || status.hasPassword);
  // Only touched fields get a key, and the save button uses that to see whether there is anything
  // to save. Typing a letter and deleting it again still counts as an edit.
  const edit = (name: keyof typeof edits) => (text: string) => setEdits({ ...edits, [name]: text });

  async function save(): Promise<void> {
    // The test comes first: settings that fail it are never stored, and the earlier ones stay in
    // force.
    await mustWork(sync.test(given));
    await sync.configure(given);
    setEdits({});
    // Not awaited, so the form is free again as soon as the settings are stored, however long the
    // run takes. The empty catch only prevents an unhandled rejection.
    sync.now().catch(() => {});
  }

  return (
    <form
      className="sync-form"
      onSubmit={(event) => {
        event.preventDefault();
        void attempt(save);
      }}
    >
      <Field label={tx('服务器地址')} value={url} placeholder="https://example.com/dav/" onText={edit('url')} />
      <Field label={tx('账号')} value={user} onText={edit('user')} />
      <Field
        label={tx('密码')}
        type="password"
        value={password}
        placeholder={status.hasPassword ? tx('已保存，不改就留空') : tx('有的网盘要用「应用密码」')}
        onText={edit('password')}
      />
      <Field label={tx('网盘上的文件夹')} value={folder} onText={edit('folder')} />
      {/^http:\/\/(?!localhost\b|127\.|\[::1\])/i.test(url.trim()) && (
        <p>{tx('http:// 的连接不加密，密码和书库在路上别人看得到。')}</p>
      )}
      {outcome || (status.authFailed && <p className="sync-bad">{tx('网盘不认现在的账号或密码，请重新填写。')}</p>)}
      <div className="sync-actions">
        {isInUse && <DisconnectButton disabled={busy} onConfirm={() => attempt(sync.disconnect)} />}
        <button
          type="button"
          className="btn s"
          disabled={!isComplete}
          aria-disabled={busy}
          onClick={() => attempt(() => mustWork(sync.test(given)), tx('连得上'))}
        >
          {tx('测试连接')}
        </button>
        <button
          type="submit"
          className="btn p"
          disabled={!isComplete || (isInUse && Object.keys(edits).length === 0)}
          aria-disabled={busy}
        >
          {busy ? tx('正在连接…') : tx('保存并同步')}
        </button>
      </div>
    </form>
  );
}

export function CloudConnection({ id, sync, status }: ConnectionProps & { id: CloudId }) {
  const cloud = status.clouds[id];
  const name = CLOUD_NAMES[id];
  const [edits, setEdits] = useState<{ clientId?: string; clientSecret?: string; folder?: string }>({});
  const { attempt, busy, outcome } = useAttempt();
  // Defaults apply to undefined only. Clearing the client ID therefore sends an empty string and
  // does not bring the saved one back.
  const { clientId = cloud.clientId, clientSecret = '', folder = status.folder } = edits;
  const edit = (name: keyof typeof edits) => (text: string) => setEdits({ ...edits, [name]: text });
  // An expired sign-in leads back to the connect form. `isInUse` ignores expiry, so the user can
  // still disconnect then.
  const isSignedIn = cloud.connected && !cloud.expired;
  const isInUse = cloud.connected && status.provider === id;
  const { address, steps } = REGISTRATION[id];

  // The submit button has two meanings. Signed in, it makes this cloud the provider and stores the
  // folder; otherwise it starts the sign-in, and the folder field is not shown until that is done.
  async function submit(): Promise<void> {
    if (isSignedIn) {
      await sync.configure({ provider: id, folder });
      // A run is requested here only when automatic sync is off.
      if (!status.auto) sync.now().catch(() => {});
    } else await sync.cloudConnect(id, { clientId, clientSecret });
    // Also removes the typed client secret from the component's state, once the connection has
    // succeeded.
    setEdits({});
  }

  return (
    <form
      className="sync-form"
      onSubmit={(event) => {
        event.preventDefault();
        void attempt(submit);
      }}
    >
      {isSignedIn ? (
        <>
          <p>
            {tx('已连接：{account}', { account: cloud.account?.email ?? cloud.account?.name ?? name })}
            {cloud.expiresAt && ` · ${tx('授权到 {time} 为止', { time: formatSyncTime(cloud.expiresAt) })}`}
          </p>
          <Field label={tx('网盘上的文件夹')} value={folder} onText={edit('folder')} />
        </>
      ) : (
        <>
          {cloud.expired && <p className="sync-bad">{tx('{name} 授权失效了，请在设置里重新连接', { name })}</p>}
          {!cloud.builtin && (
            <p>
              {tx('要先在 {name} 登记一个你自己的应用（免费，每台电脑用同一个）：', { name })}{' '}
              <a href={address} target="_blank" rel="noreferrer">
                {new URL(address).host}
              </a>
              <br />
              {steps(cloudRedirect(id))}
            </p>
          )}
          <Field
            label={tx('应用 ID')}
            value={clientId}
            placeholder={cloud.builtin ? tx('留空就用自带的') : undefined}
            onText={edit('clientId')}
          />
          {id === 'gdrive' && (
            <Field
              label={tx('客户端密钥')}
              type="password"
              value={clientSecret}
              placeholder={cloud.hasSecret ? tx('已保存，不改就留空') : undefined}
              onText={edit('clientSecret')}
            />
          )}
        </>
      )}
      {cloud.connecting ? <p role="status">{tx('请在浏览器里完成授权…')}</p> : outcome}
      <div className="sync-actions">
        {isInUse && <DisconnectButton disabled={busy} onConfirm={() => attempt(sync.disconnect)} />}
        {isSignedIn && (
          <button
            type="button"
            className="btn s"
            aria-disabled={busy}
            onClick={() => attempt(() => mustWork(sync.test({ provider: id })), tx('连得上'))}
          >
            {tx('测试连接')}
          </button>
        )}
        {cloud.connecting && (
          <button type="button" className="btn s" onClick={() => sync.cloudCancel()}>
            {tx('取消')}
          </button>
        )}
        <button
          type="submit"
          className="btn p"
          disabled={cloud.connecting || (isSignedIn && isInUse && folder === status.folder)}
          aria-disabled={busy}
        >
          {isSignedIn ? tx('保存并同步') : tx('连接 {name}', { name })}
        </button>
      </div>
    </form>
  );
}
