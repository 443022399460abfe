/*
 * Carries one sign-in at a time between the login code and a window. Events go out to the window,
 * and questions go out under an id that the answer must bring back. One abort signal for each
 * sign-in closes whatever is still open when it is cancelled, replaced or over.
 */
import type { AuthEvent, AuthInteraction, AuthPrompt } from '@earendil-works/pi-ai';
import { tx } from '@lumivane/core/i18n';
import { sendTo } from '../channels/index.ts';

type Window = Parameters<typeof sendTo>[0];

interface SignInPorts {
  login(provider: string, interaction: AuthInteraction): Promise<void>;
  openInBrowser(address: string): Promise<void>;
}

/** Relays the steps of a sign-in to the window that started it. A new sign-in ends the one before. */
export function createSignIn({ login, openInBrowser }: SignInPorts) {
  // Open questions by id. An entry goes when it is answered or aborted, so a late or repeated
  // answer finds nothing.
  const pending = new Map<number, (answer: string | null) => void>();
  let lastPromptId = 0;
  let current: AbortController | undefined;

  function ask(window: Window, { signal: own, ...prompt }: AuthPrompt, signIn: AbortSignal): Promise<string> {
    const id = ++lastPromptId;
    const signal = AbortSignal.any(own ? [own, signIn] : [signIn]);
    return new Promise((resolve, reject) => {
      // A signal that has already aborted fires no event, so the listener below would never
      // reject.
      if (signal.aborted) return reject(new Error('aborted'));
      pending.set(id, (answer) => (answer === null ? reject(new Error(tx('已取消'))) : resolve(answer)));
      signal.addEventListener('abort', () => {
        // An answered question is no longer in the map, so the abort at the end of start sends no
        // cancel for it.
        if (!pending.delete(id)) return;
        sendTo(window, 'ai:prompt-cancel', id);
        reject(new Error('aborted'));
      });
      sendTo(window, 'ai:prompt', id, prompt);
    });
  }

  function notify(window: Window, event: AuthEvent): void {
    // A device code's address that isn't https, or can't be parsed, isn't opened, but the event
    // still reaches the window.
    const secure = event.type === 'device_code' && URL.parse(event.verificationUri)?.protocol === 'https:';
    const address = event.type === 'auth_url' ? event.url : secure && event.verificationUri;
    // The dialogue shows the address too, for when no browser opens.
    if (address) openInBrowser(address).catch(() => {});
    sendTo(window, 'ai:login-event', event);
  }

  return {
    async start(window: Window, provider: string): Promise<void> {
      current?.abort();
      const controller = new AbortController();
      const { signal } = controller;
      current = controller;
      try {
        await login(provider, {
          prompt: (prompt) => ask(window, prompt, signal),
          notify: (event) => notify(window, event),
          signal,
        });
      } finally {
        // Closes questions that login left open, before the window hears that all is done.
        controller.abort();
        // A replaced sign-in gets here after its successor has set current, which must then stay.
        if (current === controller) current = undefined;
        sendTo(window, 'ai:login-event', { type: 'done' });
      }
    },
    cancel: (): void => current?.abort(),
    answer(promptId: number, answer: string | null): void {
      pending.get(promptId)?.(answer);
      pending.delete(promptId);
    },
  };
}
