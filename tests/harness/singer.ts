import type { Page } from 'playwright-core';
import { showMusic } from './music.ts';

/** What a scripted tool gives; an error by its code and message. */
export type ToolAnswer = { result: unknown } | { error: { code: string; message: string } } | 'never';
type Script = (name: string, args: Record<string, unknown>) => ToolAnswer;

/**
 * Lets a page believe that its engine has more tools, as one that sings would. The script answers those, the real
 * engine everything else. A call that it never answers ends when the page cancels it.
 */
export async function scriptTools(page: Page, tools: string[], script: Script): Promise<void> {
  await page.exposeFunction('scriptedTool', script);
  await page.addInitScript((names: string[]) => {
    const { scriptedTool } = window as unknown as { scriptedTool: (...call: unknown[]) => Promise<ToolAnswer> };
    window.addEventListener('message', ({ data, ports: [port] }) => {
      if (data?.type !== 'tessik:port' || !port) return;
      const waiting = new Set<number>();
      const say = (said: object) => port.dispatchEvent(new MessageEvent('message', { data: said }));
      port.addEventListener('message', ({ data: said }) => {
        if (said.t === 'welcome') said.engine.tools = [...(said.engine.tools ?? []), ...names];
      });
      const post = port.postMessage.bind(port);
      port.postMessage = (sent: { t: string; id: number; method?: string; params?: Record<string, unknown> }) => {
        const { name, args } = (sent.params ?? {}) as { name: string; args: object };
        if (sent.t === 'cancel' && waiting.delete(sent.id))
          say({ t: 'res', id: sent.id, ok: false, error: { code: 'cancelled', message: 'cancelled' } });
        else if (sent.t !== 'req' || sent.method !== 'project.tool' || !names.includes(name)) post(sent);
        else {
          waiting.add(sent.id);
          void scriptedTool(name, args).then((answer) => {
            if (answer === 'never' || !waiting.delete(sent.id)) return;
            say({ t: 'res', id: sent.id, ok: 'result' in answer, ...answer });
          });
        }
      };
    });
  }, tools);
  await showMusic(page);
}
