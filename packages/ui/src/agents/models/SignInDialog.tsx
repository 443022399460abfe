/*
 * Runs a sign-in with the model service and draws its progress from one store shared by the
 * module. `startSignIn` puts a new record there, subscribes to the login events and then calls
 * `login`; prompts, withdrawn prompts and events are folded into the record, which `SignInDialog`
 * reads. Answers travel back from `Question` under the id of their prompt. No record means no
 * dialog, so success and closing both clear it, while a failure leaves a record with `error` and a
 * way to retry.
 */
import type { LoginEvent, LoginPrompt, ProviderInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { FormEvent } from 'react';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { copyText, Modal } from '../../kit/controls/index.ts';
import { modelService } from './store.ts';

interface SignIn {
  /**
   * Kept in the record so that the dialog can name the provider and start the same sign-in again
   * after an error.
   */
  provider: ProviderInfo;
  /** The latest event of each kind. */
  steps: LoginEvent[];
  /**
   * The prompt that waits for an answer. The id must go back with the answer, and it also tells
   * whether a cancellation concerns this prompt.
   */
  question?: { id: number; prompt: LoginPrompt };
  error?: string;
}

const useSignIn = create<{ current?: SignIn }>(() => ({}));

/**
 * The number of the newest attempt. Earlier ones compare their own number with it and stop writing
 * to the store once they are outdated.
 */
let attempts = 0;

/** Shows the dialog until the sign-in has succeeded or the user closes it. */
export async function startSignIn(provider: ProviderInfo): Promise<void> {
  const ai = modelService();
  if (!ai) return;
  const attempt = ++attempts;
  function update(change: (signIn: SignIn) => SignIn | undefined): void {
    // Two conditions guard the store. If attempt 1 fails after attempt 2 has begun, 1 is not 2 and
    // the error is dropped; if the user has closed the dialog, `current` is undefined and stays
    // so, and a late event cannot open it again.
    if (attempt === attempts) useSignIn.setState(({ current }) => ({ current: current && change(current) }));
  }
  useSignIn.setState({ current: { provider, steps: [] } });
  // Subscribed before `login` is called, so that its first event or prompt already finds a
  // listener.
  const unsubscribe = ai.onLogin({
    prompt: (id, prompt) => update((signIn) => ({ ...signIn, question: { id, prompt } })),
    // A cancellation for prompt 3 that comes while prompt 4 is showing leaves 4 in place.
    cancel: (id) => update((signIn) => (signIn.question?.id === id ? { ...signIn, question: undefined } : signIn)),
    // The new event goes to the end and its predecessor of the same type is dropped: `auth_url`,
    // `progress` and then a second `auth_url` leave `progress`, `auth_url`. The dialog uses the
    // type as key and relies on there being one of each.
    event: (event) =>
      update((signIn) => ({ ...signIn, steps: [...signIn.steps.filter(({ type }) => type !== event.type), event] })),
  });
  try {
    await ai.login(provider.id);
    update(() => undefined);
    useAppStore.getState().showToast(tx('已登录 {name}', { name: provider.name }));
  } catch (error) {
    // Replaces the record as a whole, so links, codes and an open question from the failed attempt
    // vanish and only the error remains.
    update(() => ({ provider, steps: [], error: cleanErrorText(error) }));
  } finally {
    // Runs after success and failure alike; otherwise each retry would add one more listener.
    unsubscribe();
  }
}

function cancel(): void {
  // A failed sign-in is over, and the one that runs now may be another window's.
  if (!useSignIn.getState().current?.error) void modelService()?.cancelLogin();
  // Does not wait for `cancelLogin`. Should `login` reject because of it, `update` finds no record
  // and no error appears.
  useSignIn.setState({ current: undefined });
}

function CopyButton({ label, text }: { label: string; text: string }) {
  const copy = async () => useAppStore.getState().showToast((await copyText(text)) ? tx('已复制') : tx('复制失败'));
  return (
    <button type="button" className="btn s" onClick={() => void copy()}>
      {label}
    </button>
  );
}

/**
 * Only `http:` and `https:` addresses become links, in upper or lower case. With another scheme,
 * such as `javascript:`, the anchor has no `href`: its text shows but leads nowhere.
 */
const Link = ({ url, label = url }: { url: string; label?: string }) => (
  <a href={/^https?:/i.test(url) ? url : undefined} target="_blank" rel="noopener noreferrer">
    {label}
  </a>
);

function Step({ event }: { event: LoginEvent }) {
  switch (event.type) {
    case 'auth_url':
      return (
        <>
          <p>{tx('请在浏览器里完成登录。')}</p>
          <div className="model-line">
            <Link url={event.url} label={tx('打开登录页面')} />
            <CopyButton label={tx('复制链接')} text={event.url} />
          </div>
        </>
      );
    case 'device_code':
      return (
        <>
          <p>
            {tx('请在这个网页上输入下面的验证码：')} <Link url={event.verificationUri} />
          </p>
          <div className="model-line">
            <code className="model-code">{event.userCode}</code>
            <CopyButton label={tx('复制')} text={event.userCode} />
          </div>
        </>
      );
    case 'info':
      return (
        <p>
          {event.message}{' '}
          {event.links?.map((link) => (
            <Link key={link.url} {...link} />
          ))}
        </p>
      );
    case 'progress':
      return <p role="status">{event.message}</p>;
    // An event type without a case here stays in `steps` but shows nothing.
    default:
      return null;
  }
}

function Question({ id, prompt }: { id: number; prompt: LoginPrompt }) {
  function answer(text: string): void {
    // Removes the question before the answer is sent, so it cannot be answered twice; the dialog
    // shows the waiting text until the next prompt or the end.
    useSignIn.setState(({ current }) => ({ current: current && { ...current, question: undefined } }));
    void modelService()?.answerPrompt(id, text);
  }
  if (prompt.type === 'select') {
    return (
      <>
        <p>{prompt.message}</p>
        {prompt.options.map(({ id, label, description }) => (
          <button key={id} type="button" className="btn s" title={description} onClick={() => answer(id)}>
            {label}
          </button>
        ))}
      </>
    );
  }
  // A pasted code has its own wording instead of the prompt's message, and the field is required.
  // Other text prompts may be sent empty, which leaves the decision about an empty answer to the
  // service.
  const pasted = prompt.type === 'manual_code';
  const message = pasted ? tx('如果这里没有自动继续，请粘贴浏览器最后显示的网址或授权码：') : prompt.message;
  function submit(event: FormEvent<HTMLFormElement>): void {
    event.preventDefault();
    // The field is uncontrolled, so its text is read from the form by the name `answer`. Trimming
    // removes spaces and line ends picked up when pasting.
    answer(String(new FormData(event.currentTarget).get('answer')).trim());
  }
  return (
    <>
      <p>{message}</p>
      <form className="model-line" onSubmit={submit}>
        <input
          className="text-input"
          name="answer"
          type={prompt.type === 'secret' ? 'password' : 'text'}
          aria-label={message}
          placeholder={prompt.placeholder}
          required={pasted}
          autoComplete="off"
          spellCheck={false}
          // biome-ignore lint/a11y/noAutofocus: the sign-in waits for this answer
          autoFocus
        />
        <button type="submit" className="btn p">
          {tx('继续')}
        </button>
      </form>
    </>
  );
}

export function SignInDialog() {
  const signIn = useSignIn((state) => state.current);
  if (!signIn) return null;
  const { provider, steps, question, error } = signIn;
  return (
    <Modal title={tx('登录 {name}', { name: provider.signIn ?? provider.name })} width={460} onClose={cancel}>
      <div className="model-dialog">
        {steps.map((event) => (
          <Step key={event.type} event={event} />
        ))}
        {question && <Question key={question.id} {...question} />}
        {error && (
          <p className="bad" role="alert">
            {tx('没能登录：{message}', { message: error })}
          </p>
        )}
        {!question && !error && <p role="status">{tx('正在等待登录完成…')}</p>}
        <div className="modal-actions">
          <button type="button" className="btn s" onClick={cancel}>
            {tx('取消')}
          </button>
          {error && (
            <button type="button" className="btn p" onClick={() => void startSignIn(provider)}>
              {tx('重试')}
            </button>
          )}
        </div>
      </div>
    </Modal>
  );
}
