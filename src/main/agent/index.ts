/** Each only installs its request handlers; what they need is loaded on first use. */
const installers: (() => void)[] = [
  // One line for each feature.
];

export function registerAgent(): void {
  for (const install of installers) install();
}
