const MEGABYTES = { usual: 64, small: 16 };

export const cacheSizeSql = (size: keyof typeof MEGABYTES): string => `PRAGMA cache_size = -${MEGABYTES[size] * 1024};`;
