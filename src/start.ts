/** The one place where the rooms are wired together. Runs once, before the first screen. */
export function wireApp(): void {}
