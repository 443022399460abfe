type Environment = Record<string, string | undefined>;

/** What shows windows in this session on Linux; undefined where nothing does. */
export function windowSystem(env: Environment = process.env): 'x11' | 'wayland' | undefined {
  if (!env.WAYLAND_DISPLAY) return env.DISPLAY ? 'x11' : undefined;
  // A session on X11 may still know the name of one on Wayland that has ended.
  return env.DISPLAY && env.XDG_SESSION_TYPE === 'x11' ? 'x11' : 'wayland';
}

/** Wayland's desktops where windows float. Others may lay them side by side, and cut off what one takes beyond its share. */
const FLOATING =
  /gnome|kde|xfce|lxqt|lxde|mate|cinnamon|budgie|pantheon|deepin|dde|unity|ukui|cosmic|labwc|wayfire|weston/i;

/** Whether a window may choose its place and size. */
export const choosesBounds = (env: Environment = process.env): boolean =>
  windowSystem(env) !== 'wayland' || FLOATING.test(env.XDG_CURRENT_DESKTOP ?? '');

/** Whether windows can be seen here; otherwise they run complete, but off-screen. */
export function hasDisplay(platform = process.platform, env: Environment = process.env): boolean {
  if (env.KQ_WINDOW_QUIET) return false;
  return platform !== 'linux' || windowSystem(env) !== undefined;
}

/** The browser goes by the session's type alone, and a desktop that was started from a text terminal has none. */
export function sessionType(): Record<string, string> {
  const type = process.platform === 'linux' && windowSystem();
  return type ? { XDG_SESSION_TYPE: type } : {};
}
