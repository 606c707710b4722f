const { promise, resolve } = Promise.withResolvers<void>();

/** Resolves once somebody can work here. Until then the line and the processor belong to the way there. */
export const firstScreenStands: Promise<void> = promise;

export const noteFirstScreen = (): void => resolve();
