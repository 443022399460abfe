type Environment = Record<string, string | undefined>;

/** What shows windows in this session on Linux; undefined where nothing does. */
export function windowSystem(env: Environment = process.env): 'x11' | 'wayland' | undefined {
  if (!env.WAYLAND_DISPLAY) return env.DISPLAY ? 'x11' : undefined;
  // A session on X11 may still know the name of one on Wayland that has ended.
  return env.DISPLAY && env.XDG_SESSION_TYPE === 'x11' ? 'x11' : 'wayland';
}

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
