// A chat's options come from its file, which anybody may have written. What does not fit is left out of a launch.

const passing = (form: RegExp, value: unknown) => (typeof value === 'string' && form.test(value) ? value : undefined);

/** For an effort, a service tier, or any other option on a shell's command line. */
export const safeId = (value: unknown, max = 40): string | undefined =>
  passing(/^[\w.[\]-]{1,40}$/, value) && (value as string).length <= max ? (value as string) : undefined;

/** For a model's name, which at a gateway may be as long and as mixed as `vendor/model:1`. */
export const safeModel = (value: unknown): string | undefined => passing(/^[a-z\d][\w.:/[\]-]{0,127}$/i, value);

/** The user's own styles are set in the shell itself. */
export const CLAUDE_STYLES = ['Explanatory', 'Learning'];
