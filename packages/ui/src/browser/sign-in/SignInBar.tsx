/*
 * On the sign-in pages of X and Google, a bar offers to sign in through Chrome on the same
 * computer. `SignInBar` picks the variant by host name, and each variant asks the bridge whether
 * the user is signed in and passes its texts and options to the shared `Bar`. `Bar` runs the
 * login, shows its progress, and calls `onSignedIn` on success, which opens the address to
 * continue with.
 */
import './sign-in.css';
import type { Api } from '@lumivane/core/capabilities';
import type { ChromeLoginOpts } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { isAtOrBelow } from '@lumivane/core/text';
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { isWebAddress } from '../addresses/index.ts';
import { say } from '../controls/index.ts';

interface SignInBarProps {
  url: string;
  loading: boolean;
  /** Opens an address in the page that the bar belongs to. */
  open(url: string): void;
}

type Bridge = Api['extensions'];
type SiteBarProps = SignInBarProps & { bridge: Bridge };

/**
 * These two stand outside the components so that they stay the same function between renders. They
 * are dependencies of the effect in `useSignedIn`, which would otherwise ask again after every
 * render.
 */
const askX = (bridge: Bridge) => bridge.siteSignedIn('x');
const askGoogle = (bridge: Bridge) => bridge.googleSignedIn();

/** Undefined until the first answer. */
function useSignedIn({ bridge, url, loading }: SiteBarProps, ask: (bridge: Bridge) => Promise<boolean>) {
  const [isSignedIn, setSignedIn] = useState<boolean>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: signing in or out leads to another address
  useEffect(() => {
    // Asked once loading has ended, and again for each new address. A failed question is logged
    // and leaves the former answer in place.
    if (!loading) ask(bridge).then(setSignedIn, console.error);
  }, [bridge, ask, url, loading]);
  return isSignedIn;
}

interface BarProps {
  bridge: Bridge;
  isNeeded: boolean;
  text: string;
  button: string;
  options: ChromeLoginOpts;
  onSignedIn(): void;
}

function Bar({ bridge, isNeeded, text, button, options, onSignedIn }: BarProps) {
  const [status, setStatus] = useState('');
  // "gone" follows a success or the close button and lasts until the bar unmounts. A failure leads
  // back to "offered", so the button can be used again.
  const [phase, setPhase] = useState<'offered' | 'running' | 'gone'>('offered');
  const isRunning = phase === 'running';
  async function signIn(): Promise<void> {
    setPhase('running');
    setStatus(tx('正在打开 Chrome…'));
    // Subscribed before the login starts, so that no early status is missed.
    const stop = bridge.onChromeLoginStatus(setStatus);
    // A rejection is turned into a failed result, so both kinds of failure pass through `stop` and
    // the phase change below.
    const result = await bridge
      .chromeLogin(options)
      .catch((error) => ({ ok: false as const, error: cleanErrorText(error) }));
    stop();
    setPhase(result.ok ? 'gone' : 'offered');
    // The error stays in `status` and takes the place of the offer text until the next attempt.
    if (result.ok) onSignedIn();
    else setStatus(result.error);
  }
  // A running login keeps the bar on screen even if the site starts to report a signed-in user
  // meanwhile.
  if (phase === 'gone' || (!isNeeded && !isRunning)) return null;
  return (
    <div className="web-sign-in">
      <p aria-live="polite">{status || text}</p>
      <button type="button" className="btn p" disabled={isRunning} onClick={signIn}>
        {isRunning ? tx('等待登录…') : button}
      </button>
      <IconButton label={tx('关闭')} disabled={isRunning} onClick={() => setPhase('gone')}>
        <X size={15} aria-hidden />
      </IconButton>
    </div>
  );
}

function XSignInBar(props: SiteBarProps) {
  // Compared with `false` so that the bar stays hidden until the first answer has come, when the
  // value is undefined.
  return (
    <Bar
      bridge={props.bridge}
      isNeeded={useSignedIn(props, askX) === false}
      text={tx('X 不认内置浏览器里的 Google 账号登录：用本机的 Chrome 登录，登录状态会自动带回来。')}
      button={tx('用 Chrome 登录')}
      options={{ site: 'x' }}
      onSignedIn={() => {
        say(tx('已登录 X：内置浏览器里也是登录状态了'));
        props.open('https://x.com/home');
      }}
    />
  );
}

function GoogleSignInBar(props: SiteBarProps) {
  // Here both answers show the bar: `false` offers a sign-in and `true` offers to add another
  // account. Only undefined, before the first answer, hides it.
  const add = useSignedIn(props, askGoogle);
  const next = URL.parse(props.url)?.searchParams.get('continue');
  const continueUrl = isWebAddress(next) ? next : undefined;
  return (
    <Bar
      bridge={props.bridge}
      isNeeded={add !== undefined}
      text={tx('Google 不让在这里登录的话，就用本机的 Chrome 登录，登录状态会自动带回来。')}
      button={add ? tx('用 Chrome 添加账号') : tx('用 Chrome 登录')}
      options={{ add, continueUrl }}
      onSignedIn={() => {
        say(tx('已登录 Google：内置浏览器里也是登录状态了'));
        props.open(continueUrl ?? props.url);
      }}
    />
  );
}

/** Offers the way through another browser, on the sites that may refuse a sign-in in this one. */
export function SignInBar(props: SignInBarProps) {
  const bridge = useAppStore((app) => app.platform?.extensions);
  // An address that cannot be parsed, such as that of a blank tab, gives an empty host.
  const host = URL.parse(props.url)?.hostname ?? '';
  if (!bridge) return null;
  if (host === 'accounts.google.com') return <GoogleSignInBar {...props} bridge={bridge} />;
  return (isAtOrBelow(host, 'x.com') || isAtOrBelow(host, 'twitter.com')) && <XSignInBar {...props} bridge={bridge} />;
}
