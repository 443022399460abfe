import type { OpenProject } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import type { Application } from './application.ts';

interface EnginePort {
  gen: number;
  pid: number;
  ask(method: string, params?: object): Promise<unknown>;
}

declare global {
  interface Window {
    enginePorts: EnginePort[];
  }
}

/** Speaks with the engine as a page's client does, and notes every port that the page is given. */
export const askForPort = (page: Page) =>
  page.evaluate(() => {
    window.enginePorts = [];
    window.addEventListener('message', ({ data, ports: [port] }) => {
      if (data?.type !== 'tessik:port' || !port) return;
      const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
      let last = 0;
      port.onmessage = ({ data: said }) => {
        if (said.t === 'welcome') {
          const ask = (method: string, params: object = {}) =>
            new Promise((resolve, reject) => {
              waiting.set(++last, { resolve, reject });
              port.postMessage({ t: 'req', id: last, method, params });
            });
          window.enginePorts.push({ gen: said.gen, pid: said.engine.pid, ask });
        } else if (said.t === 'res') {
          if (said.ok) waiting.get(said.id)?.resolve(said.result);
          else waiting.get(said.id)?.reject(new Error(said.error.code));
        }
      };
      port.postMessage({ t: 'hello', protocol: 1, role: 'renderer', clientId: 'test' });
    });
    window.postMessage({ type: 'tessik:request-port' }, '*');
  });

/** Asks the engine by the page's newest port. */
export const askEngine = <T>(page: Page, method: string, params: object = {}) =>
  page.evaluate(([name, given]) => window.enginePorts.at(-1)!.ask(name, given), [
    method,
    params,
  ] as const) as Promise<T>;

/** A second window that has the first song open too, and asks the engine of it. */
export async function openBeside(app: Pick<Application, 'newWindow'>) {
  const other = await app.newWindow();
  await askForPort(other);
  await other.waitForFunction(() => window.enginePorts.length > 0);
  const [{ path }] = await other.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(other, 'project.open', { path });
  return { other, path, project };
}
