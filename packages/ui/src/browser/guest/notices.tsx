/*
 * Draws what lies over a page's picture: a dialog while the page asks something, or a notice when
 * it can't be shown. Both act on the page through `order` or `reload` and keep no state of their
 * own. An answer goes to the page, and the dialog stays until its parent stops rendering it.
 */
import type { GuestQuestion } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { FormEvent } from 'react';
import { isComposing } from '../../kit/controls/index.ts';
import type { GuestPage, GuestPageState } from './page.ts';

/**
 * An address that can't be parsed or has no host falls back to its first 60 characters, so a long
 * one can't fill the title.
 */
const hostOf = (url: string) => URL.parse(url)?.host || url.slice(0, 60);

/** Lies over its page only: a page that asks without end must not hold the window. */
export function Question({ page, question }: { page: GuestPage; question: GuestQuestion }) {
  const { kind, url, message, preset } = question;
  const host = hostOf(url);
  // Kinds that need their own words. Any other kind gets the title that names the host, the page's
  // message and the usual button; `login` sets a title alone and takes the other two from these
  // defaults.
  const texts: Partial<Record<typeof kind, { title: string; message?: string; accept?: string }>> = {
    login: { title: tx('登录 {host}', { host }) },
    beforeunload: {
      title: tx('要离开这个网页吗？'),
      message: tx('填写的内容可能还没保存。'),
      accept: tx('离开'),
    },
    downloads: {
      title: tx('让 {host} 继续下载吗？', { host }),
      message: tx('这个网页自己接连下载了好几个文件，还想下载更多。'),
      accept: tx('继续下载'),
    },
  };
  const {
    title,
    message: text = message,
    accept: label = tx('确定'),
  } = texts[kind] ?? { title: tx('{host} 说', { host }) };
  const refuse = () => void page.order({ answer: { accepted: false } });
  function accept(event: FormEvent<HTMLFormElement>): void {
    event.preventDefault();
    // Fields that were not drawn are missing from the form data and become empty strings, so an
    // accepted alert also sends `text` and `password`.
    const { text = '', password = '' } = Object.fromEntries(new FormData(event.currentTarget)) as Record<
      string,
      string
    >;
    void page.order({ answer: { accepted: true, text, password } });
  }
  const takesText = kind === 'prompt' || kind === 'login';
  /** It takes the focus from the page that asks, and from nothing else. */
  const focus = (element: HTMLElement | null) => {
    // The focus may be taken when nothing has it or when it lies inside the same guest; a field in
    // use elsewhere in the window keeps it. React passes `null` on removal, which the optional
    // calls absorb.
    const { activeElement, body } = document;
    if (activeElement === body || element?.closest('.guest')?.contains(activeElement)) element?.focus();
  };
  return (
    <div className="guest-veil">
      <form
        className="modal guest-question"
        role="dialog"
        aria-label={title}
        onSubmit={accept}
        onKeyDown={(event) => {
          // Escape within a composition belongs to the input method. Otherwise it refuses, also
          // for an alert, which has no cancel button.
          if (event.key !== 'Escape' || isComposing(event)) return;
          event.preventDefault();
          refuse();
        }}
      >
        <h2 className="modal-title">{title}</h2>
        <p>{text}</p>
        {takesText && (
          <input
            ref={focus}
            className="text-input"
            name="text"
            defaultValue={preset}
            aria-label={kind === 'login' ? tx('账号') : message}
            placeholder={kind === 'login' ? tx('账号') : undefined}
            autoComplete="off"
          />
        )}
        {kind === 'login' && (
          <input
            className="text-input"
            type="password"
            name="password"
            aria-label={tx('密码')}
            placeholder={tx('密码')}
          />
        )}
        <div className="modal-actions">
          {kind !== 'alert' && (
            <button type="button" className="btn s" onClick={refuse}>
              {tx('取消')}
            </button>
          )}
          <button ref={takesText ? undefined : focus} type="submit" className="btn p">
            {label}
          </button>
        </div>
      </form>
    </div>
  );
}

/**
 * The first match wins and the case of letters counts: `ERR_CERT_DATE_INVALID` reaches the line on
 * certificates, an unknown code the last one.
 */
function adviceFor(error: string): string {
  if (/NAME_NOT_RESOLVED|NAME_RESOLUTION/.test(error)) return tx('找不到这个网站。看看网址有没有写错，网络通不通。');
  if (/INTERNET_DISCONNECTED|NETWORK_CHANGED/.test(error)) return tx('现在没有连上网络。');
  if (/CERT|SSL/.test(error)) return tx('这个网站的证书有问题，连接可能不安全，所以没有打开。');
  if (/BLOCKED_BY_CLIENT/.test(error)) return tx('这个网址被广告拦截或插件拦下了。');
  if (/TOO_MANY_REDIRECTS/.test(error)) return tx('这个网站一直在来回跳转。清除它的 Cookie 也许有用。');
  return tx('网站没有给出网页。过一会儿再试试。');
}

/** In place of a page that can't be shown. */
export function Problem({ page, state }: { page: GuestPage; state: GuestPageState }) {
  // A crash outranks the rest and hides the details. Otherwise `failure` replaces the advice,
  // while the raw `error` is still shown when there is one.
  const { url, error, crashed, failure, loading } = state;
  return (
    <div className="guest-problem" role="alert">
      <h2>{crashed ? tx('这个网页崩溃了') : tx('打不开 {host}', { host: hostOf(url) })}</h2>
      {!crashed && <p>{failure || adviceFor(error)}</p>}
      {!crashed && error && <code>{error}</code>}
      <button type="button" className="btn p" disabled={loading} onClick={() => page.reload()}>
        {tx('重新加载')}
      </button>
    </div>
  );
}
