/** Resolves with the function that lets go. A tab that dies lets go too. */
export const holdLock = (name: string, options: LockOptions = {}): Promise<() => void> =>
  new Promise((resolve, reject) => {
    navigator.locks.request(name, options, () => new Promise<void>((letGo) => resolve(letGo))).catch(reject);
  });
