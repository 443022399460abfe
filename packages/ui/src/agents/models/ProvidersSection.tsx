/*
 * Splits the known providers into those in use and those still to be added, and opens a dialog to
 * enter a key or to remove a stored login or key. The catalogue comes from the models store, while
 * the `status` prop says what is stored and which models are available; both are read afresh at
 * each render. The dialogs only call the model service and change no list here, so a row moves
 * once a new status comes in as the prop. Signing in goes through `startSignIn`, whose state lives
 * outside this component and is drawn by the `SignInDialog` at the end.
 */
import type { AiStatus, ProviderInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, FormActions, Modal, Picker, Row, Section } from '../../kit/controls/index.ts';
import { SignInDialog, startSignIn } from './SignInDialog.tsx';
import { modelService, useModels } from './store.ts';

interface DialogProps {
  provider: ProviderInfo;
  signedIn: boolean;
  onClose: () => void;
}

/**
 * A failed save keeps the dialog open with the typed key still in the field, so the user can
 * correct it and try again.
 */
function KeyDialog({ provider, signedIn, onClose }: DialogProps) {
  const [key, setKey] = useState('');
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');
  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    setSaving(true);
    try {
      await modelService()?.setKey(provider.id, key);
      onClose();
    } catch (failure) {
      setError(cleanErrorText(failure));
      // Only the failing path turns `saving` off. After a success `onClose` takes the whole dialog
      // away, so there is no button left to enable.
      setSaving(false);
    }
  }
  return (
    <Modal title={tx('{name} 的 API key', { name: provider.name })} onClose={onClose}>
      <form className="model-dialog" onSubmit={save}>
        <input
          className="text-input"
          type="password"
          aria-label="API key"
          placeholder={tx('粘贴 API key')}
          autoComplete="off"
          // biome-ignore lint/a11y/noAutofocus: the dialog consists of this field
          autoFocus
          value={key}
          onChange={(event) => setKey(event.currentTarget.value)}
        />
        <p>
          {signedIn ? tx('保存后，这个 key 会取代现在的登录。') : tx('key 加密保存在这台电脑上，只发给这个服务商。')}
        </p>
        {error && (
          <p className="bad" role="alert">
            {error}
          </p>
        )}
        <FormActions ok={tx('保存')} disabled={saving || !key.trim()} onCancel={onClose} />
      </form>
    </Modal>
  );
}

/**
 * Serves logins and keys alike: both go through `logout`, and `signedIn` only changes the wording.
 */
function RemoveDialog({ provider, signedIn, onClose }: DialogProps) {
  const { name } = provider;
  function answer(confirmed: boolean): void {
    // Closes on either answer and before the request is sent. The dialog is gone by the time
    // `logout` can fail, which is why the error goes to a toast and not into the dialog.
    onClose();
    if (!confirmed) return;
    modelService()
      ?.logout(provider.id)
      .catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));
  }
  return (
    <ConfirmDialog
      title={signedIn ? tx('退出 {name} 的登录？', { name }) : tx('移除 {name} 的 API key？', { name })}
      message={tx('之后要再用它的模型，需要重新登录或填写 key。')}
      ok={signedIn ? tx('退出登录') : tx('移除')}
      danger
      onDone={answer}
    />
  );
}

/** The providers that can be used, and the way to add one. */
export function ProvidersSection({ status }: { status: AiStatus }) {
  const providers = useModels((state) => state.providers);
  const [wanted, setWanted] = useState('');
  // The component sits inside an object because a bare function given to `setDialog` would be
  // called as a state updater. `signedIn` is not kept here but worked out from the current status
  // at each render.
  const [dialog, setDialog] = useState<{ View: typeof KeyDialog; provider: ProviderInfo }>();
  // The kind of credential stored for a provider, `oauth` or `api_key`, or undefined when none is
  // stored.
  const stored = ({ id }: ProviderInfo) => status.credentials.find(({ providerId }) => providerId === id)?.type;
  const count = ({ id }: ProviderInfo) => status.available.filter(({ provider }) => provider === id).length;
  // Either sign is enough. A stored key with no available models still needs its row, so that it
  // can be replaced or removed, and a provider with models but nothing stored works from a key
  // held elsewhere.
  const connected = providers.filter((provider) => stored(provider) || count(provider) > 0);
  const others = providers.filter((provider) => !connected.includes(provider));
  // `wanted` can name a provider that has since been connected and so left `others`; the first
  // remaining one then takes its place. With all providers connected this is undefined and the row
  // for adding disappears.
  const adding = others.find(({ id }) => id === wanted) ?? others[0];

  // Shared by the connected rows and the row for adding. What is stored decides between the
  // first-time and the replacing words, and a provider may get both buttons, one or none.
  const ways = (provider: ProviderInfo) => (
    <>
      {provider.signIn && (
        <button type="button" className="btn s" title={provider.signIn} onClick={() => void startSignIn(provider)}>
          {stored(provider) === 'oauth' ? tx('重新登录') : tx('登录')}
        </button>
      )}
      {provider.takesKey && (
        <button type="button" className="btn s" onClick={() => setDialog({ View: KeyDialog, provider })}>
          {stored(provider) === 'api_key' ? tx('更换 key') : tx('填写 key')}
        </button>
      )}
    </>
  );

  function describe(provider: ProviderInfo): string {
    // `none` is reached by a connected provider without a stored credential, which is in the list
    // only because it has models. With 3 of them the note reads "key 来自环境变量 · 模型：3".
    const sources = { oauth: tx('已登录'), api_key: tx('已保存 API key'), none: tx('key 来自环境变量') };
    return `${sources[stored(provider) ?? 'none']} · ${tx('模型：{n}', { n: count(provider) })}`;
  }

  return (
    <Section
      title={tx('服务商')}
      note={
        status.keyStorage === 'file'
          ? tx(
              '这里没有系统钥匙串可用：key 和登录仍然加密保存，但解密用的密钥就放在数据文件夹里，能读你文件的人或程序也能解开它们。',
            )
          : tx('key 和登录加密保存在这台电脑上，密钥由系统钥匙串保管。')
      }
    >
      {status.credentialsLost && (
        <Row
          label={
            <span role="alert">
              {tx(
                '以前保存的 key 和登录读不出来了：存放它们的文件或密钥坏了。请重新登录或填写；旧文件会留在数据文件夹里。',
              )}
            </span>
          }
        />
      )}
      {connected.map((provider) => (
        <div key={provider.id} className="model-row">
          <Row label={provider.name} note={describe(provider)}>
            <span className="model-controls">
              {ways(provider)}
              {stored(provider) && (
                <button type="button" className="btn s red" onClick={() => setDialog({ View: RemoveDialog, provider })}>
                  {stored(provider) === 'oauth' ? tx('退出登录') : tx('移除')}
                </button>
              )}
            </span>
          </Row>
        </div>
      ))}
      {adding && (
        <div className="model-row">
          <Row label={tx('添加服务商')} note={connected.length === 0 && tx('用订阅账号登录，或者填写 API key')}>
            <span className="model-controls">
              <Picker
                title={tx('添加服务商')}
                value={adding.id}
                options={others.map(({ id, name }) => ({ value: id, label: name }))}
                onChange={setWanted}
              />
              {ways(adding)}
            </span>
          </Row>
        </div>
      )}
      {dialog && (
        <dialog.View
          provider={dialog.provider}
          signedIn={stored(dialog.provider) === 'oauth'}
          onClose={() => setDialog(undefined)}
        />
      )}
      <SignInDialog />
    </Section>
  );
}
