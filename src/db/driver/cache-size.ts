/** The worker never gives back what it took, and reports over a large shop read no faster with more. */
const MEGABYTES = { usual: 48, small: 16 };

export const cacheSizeSql = (size: keyof typeof MEGABYTES): string => `PRAGMA cache_size = -${MEGABYTES[size] * 1024};`;
