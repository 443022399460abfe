/*
 * Offers the icon and its menu as two objects on the session's message bus, from which the desktop
 * reads them. `showStatusItem` first asks whether something there shows such icons; `showItem`
 * then offers both objects, takes a name on the bus and registers it with the watcher. Later
 * changes alter what the objects answer and send a signal, upon which the desktop can ask again.
 */
import { Message, type MessageBus, type Variant } from '@jellybrick/dbus-next';
import { getAppName } from '../application/index.ts';
import { loadSessionBus, type Service } from '../session-bus/index.ts';
import type { Tray } from '../types.ts';
import { menuService } from './dbus-menu.ts';
import type { TrayOptions } from './index.ts';
import { readPicture } from './picture.ts';

const itemPath = '/StatusNotifierItem';
const menuPath = '/Menu';
const watcher = { destination: 'org.kde.StatusNotifierWatcher', path: '/StatusNotifierWatcher' };
let count = 0;

/** Shows the icon on a Linux desktop; null when the desktop has no place for such icons. */
export async function showStatusItem(options: TrayOptions): Promise<Tray | null> {
  try {
    const { joinSession } = await loadSessionBus();
    const bus = await joinSession((why) => console.error('The desktop’s message bus failed:', why));
    const ask = { interface: 'org.freedesktop.DBus.Properties', member: 'Get', signature: 'ss' };
    const body = [watcher.destination, 'IsStatusNotifierHostRegistered'];
    const answer = await bus.call(new Message({ ...watcher, ...ask, body }));
    // The `await` keeps a failure in `showItem`, such as a PNG of the wrong kind, inside this
    // `try`, so that it ends in null as well.
    if ((answer?.body[0] as Variant | undefined)?.value) return await showItem(bus, options);
    bus.disconnect();
  } catch {
    // No desktop, or one without such icons.
  }
  return null;
}

async function showItem(bus: MessageBus, { images, tooltip, menu: items, click }: TrayOptions): Promise<Tray> {
  const { offer } = await loadSessionBus();
  const pictures = images.map(({ png }) => {
    const { width, height, pixels } = readPicture(png);
    return [width, height, pixels];
  });
  // `ToolTip` reads this at each question, so `setTooltip` has to change it before it sends the
  // signal.
  let text = tooltip;
  const item: Service = {
    name: 'org.kde.StatusNotifierItem',
    properties: {
      Category: ['s', () => 'ApplicationStatus'],
      Id: ['s', () => 'lumivane'],
      Title: ['s', getAppName],
      Status: ['s', () => 'Active'],
      WindowId: ['i', () => 0],
      IconName: ['s', () => ''],
      IconPixmap: ['a(iiay)', () => pictures],
      ToolTip: ['(sa(iiay)ss)', () => ['', [], text, '']],
      ItemIsMenu: ['b', () => false],
      Menu: ['o', () => menuPath],
    },
    methods: {
      Activate: [
        '',
        () => {
          click?.();
          return [];
        },
      ],
    },
  };
  const menu = menuService();
  // Set before the objects are offered, so the first reader already finds the entries.
  menu.setMenu(items);
  offer(bus, { [itemPath]: item, [menuPath]: menu.service });

  // The counter keeps names apart within one process: the second icon of process 4711 gets the
  // ending `-4711-2`.
  const name = `org.kde.StatusNotifierItem-${process.pid}-${++count}`;
  const register = { interface: watcher.destination, member: 'RegisterStatusNotifierItem', signature: 's' };
  // Not awaited, so the tray is returned before the desktop knows of it. As failures are caught
  // here, `registered` never rejects and `destroy` can wait for it.
  const registered = bus
    .requestName(name)
    .then(() => whenHostStarts(bus, () => bus.call(new Message({ ...watcher, ...register, body: [name] }))))
    .catch((error) => console.error('The desktop shows no icon:', error.message));
  return {
    setTooltip(changed) {
      text = changed;
      bus.send(Message.newSignal(itemPath, item.name, 'NewToolTip'));
    },
    setMenu(changed) {
      const revision = menu.setMenu(changed);
      bus.send(Message.newSignal(menuPath, menu.service.name, 'LayoutUpdated', 'ui', [revision, 0]));
    },
    async destroy() {
      // Disconnecting earlier would cut off a registration that is still under way.
      await registered;
      bus.disconnect();
    },
  };
}

/** Now, and again whenever the desktop's panel has been started anew and knows of no icons. */
async function whenHostStarts(bus: MessageBus, job: () => Promise<unknown>): Promise<void> {
  bus.on('message', ({ member, body }) => {
    // The body holds the name, its old owner and its new one. The last is empty when the watcher
    // goes away, and then there is nobody to register with.
    if (member === 'NameOwnerChanged' && body[0] === watcher.destination && body[2]) job().catch(() => {});
  });
  const { hearSignals } = await loadSessionBus();
  // Listening starts before the first registration; a watcher that restarts between the two would
  // otherwise be missed.
  await hearSignals(bus, `member='NameOwnerChanged',arg0='${watcher.destination}'`);
  await job();
}
