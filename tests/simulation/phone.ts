import type { ServerPorts } from '../../src/main/remote/door/server.ts';
import type { Device } from '../../src/main/remote/settings/index.ts';
import { createProfile, createStorage, type Profile } from './browser.ts';
import type { Life } from './clock.ts';
import { createLine, type Line } from './line.ts';
import { lasting, listenTo, load, type Page, type PagePorts, show } from './pages.ts';

export interface PhonePorts extends PagePorts {
  device: Device;
  /** The computer, while its door is open. */
  computer(): { life: Life; onSocket: ServerPorts['onSocket'] } | undefined;
}

/** A paired phone, which has one page. */
export function openPhone(ports: PhonePorts) {
  const { device, chance, computer } = ports;
  const profile = createProfile();
  const sessionStorage = createStorage();
  const delay = () => 3 + chance(40);
  // Belongs to the current load; `begin` replaces it.
  let end = () => {};

  const socketClass = (life: Life) =>
    class Socket {
      static OPEN = 1;
      readyState = 0;
      onmessage?: (event: { data: unknown }) => void;
      onclose?: (event: { code: number }) => void;
      line?: Line;

      constructor(address: string) {
        const query = new URL(address).searchParams;
        life.later(delay(), () => {
          // Asked when the attempt arrives, not when it starts: a phone that leaves in between
          // fails with 1006, as does a socket that was closed while still connecting.
          const there = phone.isAway ? undefined : computer();
          if (!there || this.readyState === 3) return this.lost(1006);
          const line = createLine(there.life, life, delay, listenTo(ports, phone));
          line.pageEnd.message = (data) => this.onmessage?.({ data });
          line.pageEnd.close = (code) => this.lost(code);
          this.line = line;
          phone.line = line;
          this.readyState = 1;
          // Without `last` in the address, `Number(null)` makes it 0.
          const about = { cid: query.get('cid')!, last: Number(query.get('last')), apart: 'unsigned' } as const;
          there.onSocket(line.socket as never, device, about);
        });
      }
      /**
       * The state changes first, so that a handler which looks at it finds the socket closed.
       */
      lost(code: number): void {
        this.readyState = 3;
        this.onclose?.({ code });
      }
      /**
       * Before the line exists, the text is dropped.
       */
      send(text: string): void {
        this.line?.say(text);
      }
      close(code = 1000): void {
        this.readyState = 3;
        this.line?.leave(code);
      }
    };

  async function begin(): Promise<void> {
    const loaded = load(ports, profile, { sessionStorage, reload: renew }, socketClass);
    const { life, program, globals } = loaded;
    end = () => {
      loaded.end();
      phone.ui = undefined;
    };
    // Costs one delay even when nobody answers, and looks at the computer only after it.
    const isThere = async () => {
      await lasting(life, delay());
      return !phone.isAway && computer() !== undefined;
    };
    const login = {
      authStatus: async () => ((await isThere()) ? 200 : 0),
      async getTicket() {
        if (!(await isThere())) throw new Error('offline');
        return { ticket: 't' };
      },
    };
    const nothing = () => {};
    const connection = program.createConnection({
      ...{ login, showBanner: nothing, tellApp: nothing, forgetLogin: nothing, permChanged: nothing },
      reload: renew,
    });
    const hello = await connection.firstConnection(async () => {});
    const place = { hash: new URLSearchParams(), place: undefined, renewed: false };
    // Asks for the greeting at each call, so that a later connection's counts; the first one fills
    // in while there is none.
    globals.kqRemote = program.phoneExtras(connection, hello, () => connection.hello() ?? hello, place, undefined);
    const platform = program.desktopPlatform(program.makeApi(connection.ipc, hello.os, { remote: true }));
    await show(phone, program, platform, life);
  }

  /** Loads the page anew, which tells the computer, or after the system has ended it, which tells nobody. */
  function reload(isKilled = false): void {
    // The line is dealt with before the life ends. A silent line leaves the computer believing in
    // the old page while the new one already connects.
    if (isKilled) phone.line?.fallSilent();
    else phone.line?.leave(1001);
    end();
    begin().catch(() => {});
  }
  const renew = () => reload();

  const phone: Page & { isAway: boolean; profile: Profile; reload: typeof reload } = {
    name: device.name,
    isAway: false,
    profile,
    reload,
  };
  // Has to come after `renew` and `phone`, which the load uses.
  begin().catch(() => {});
  return phone;
}
