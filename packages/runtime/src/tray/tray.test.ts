import { deflateSync } from 'node:zlib';
import { Message, type MessageBus, type Variant } from '@jellybrick/dbus-next';
import { expect, it, vi } from 'vitest';
import { offer } from '../session-bus/bus.ts';
import { menuService } from './dbus-menu.ts';
import { readPicture } from './picture.ts';

it('reads the pixels of a PNG file', () => {
  const part = (name: string, data: Buffer) => {
    const size = Buffer.alloc(4);
    size.writeUInt32BE(data.length);
    return Buffer.concat([size, Buffer.from(name), data, Buffer.alloc(4)]);
  };
  // Two rows: the first as differences to the left, the second to the row above.
  const rows = Buffer.from([1, 10, 20, 30, 40, 1, 1, 1, 1, 2, 5, 5, 5, 5, 0, 0, 0, 0]);
  const head = Buffer.from([0, 0, 0, 2, 0, 0, 0, 2, 8, 6, 0, 0, 0]);
  const png = Buffer.concat([Buffer.alloc(8), part('IHDR', head), part('IDAT', deflateSync(rows))]);
  const { width, height, pixels } = readPicture(png);
  expect([width, height]).toEqual([2, 2]);
  expect([...pixels]).toEqual([40, 10, 20, 30, 41, 11, 21, 31, 45, 15, 25, 35, 41, 11, 21, 31]);
});

it('shows its menu on the bus and hears clicks', () => {
  let handle = (_call: Message): unknown => undefined;
  const sent: Message[] = [];
  const bus = {
    addMethodHandler: (handler: typeof handle) => {
      handle = handler;
    },
    send: (message: Message) => sent.push(message),
  } as unknown as MessageBus;
  const call = (member: string, body: unknown[]) => {
    handle(
      new Message({ path: '/Menu', interface: 'com.canonical.dbusmenu', member, body, sender: ':1.1', serial: 1 }),
    );
    return sent.at(-1)!;
  };
  const click = vi.fn();
  const menu = menuService();
  menu.setMenu([{ label: 'a_b' }, { label: 'more', items: [{ label: 'in', kind: 'check', checked: true, click }] }]);
  offer(bus, { '/Menu': menu.service });

  const [, [root, , children]] = call('GetLayout', [0, -1, []]).body as [number, [number, unknown, Variant[]]];
  expect([root, children.length]).toEqual([0, 2]);
  const [inner] = (children[1]!.value as [number, unknown, Variant<[number, Record<string, Variant>]>[]])[2];
  const [id, properties] = inner!.value;
  expect(properties['toggle-state']?.value).toBe(1);
  call('Event', [id, 'hovered', null, 0]);
  expect(click).not.toHaveBeenCalled();
  call('Event', [id, 'clicked', null, 0]);
  expect(click).toHaveBeenCalledOnce();
  expect(call('Unknown', []).errorName).toContain('Failed');
});
