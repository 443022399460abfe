interface Launcher {
  /** Must be done before any window opens, and is done while the browser starts. */
  prepare(): Promise<unknown>;
  /** Told once all modules are loaded: from here on the application answers for its own failures. */
  loaded(): void;
}

/** The script that launches the application fills it in. */
export const launcher: Launcher = { prepare: async () => {}, loaded() {} };
