import { execFileSync } from 'node:child_process';
import type { TestContext } from 'vitest';
import { currentScope } from './scope.ts';

/** A network of two machines: this computer, and a phone that reaches it by its address alone. */
export interface MadeNetwork {
  /** This computer's address there. */
  address: string;
  /** The name of the phone's side. */
  space: string;
  /** The name of this computer's interface. */
  near: string;
}

export interface PhoneNetwork extends MadeNetwork {
  cut(): void;
  mend(): void;
}

const ip = (...args: string[]) => execFileSync('ip', args, { stdio: 'pipe' });

/**
 * Before any browser starts: each one drops all that it is loading when this computer gets or loses an address. Null where
 * only an administrator may make a network.
 */
export function makeNetwork(): MadeNetwork | null {
  const id = process.pid % 65_536;
  const [space, near, far] = [`phone${id}`, `near${id}`, `far${id}`];
  const net = `10.${200 + (id >> 13)}.${(id >> 5) & 255}.${(id & 31) * 8}`.split('.').map(Number);
  const at = (host: number) => [...net.slice(0, 3), net[3]! + host].join('.');
  try {
    ip('netns', 'add', space);
  } catch {
    return null;
  }
  ip('link', 'add', near, 'type', 'veth', 'peer', 'name', far, 'netns', space);
  // An address that the system gives by itself would go and come with the line.
  ip('link', 'set', near, 'addrgenmode', 'none');
  ip('addr', 'add', `${at(1)}/29`, 'dev', near);
  ip('link', 'set', near, 'up');
  ip('-n', space, 'addr', 'add', `${at(2)}/29`, 'dev', far);
  for (const name of ['lo', far]) ip('-n', space, 'link', 'set', name, 'up');
  return { address: at(1), space, near };
}

export const removeNetwork = ({ space }: MadeNetwork): void => void ip('netns', 'del', space);

const withSwitch = (made: MadeNetwork): PhoneNetwork => ({
  ...made,
  cut: () => void ip('link', 'set', made.near, 'down'),
  mend: () => void ip('link', 'set', made.near, 'up'),
});

let shared: MadeNetwork | null | undefined;

/** Takes the network that was made for all test files. */
export function setPhoneNetwork(network: MadeNetwork | null): void {
  shared = network;
}

function networkOfScript(): MadeNetwork | null {
  const made = makeNetwork();
  if (made) currentScope().resources.defer(() => removeNetwork(made));
  return made;
}

/** The network between this computer and a phone; for anybody but an administrator the test is skipped. */
export function phoneNetwork(test: Pick<TestContext, 'skip'>): PhoneNetwork {
  const made = shared === undefined ? networkOfScript() : shared;
  return made ? withSwitch(made) : test.skip('This machine allows no network of its own');
}
