/** Whether windows can be seen here; otherwise they run complete, but off-screen. */
export function hasDisplay(
  platform = process.platform,
  env: Record<string, string | undefined> = process.env,
): boolean {
  if (env.KQ_WINDOW_QUIET) return false;
  return platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}
