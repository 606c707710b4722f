/** Joins class names and drops those that are switched off. */
export const cx = (...names: Array<string | false | null | undefined>): string => names.filter(Boolean).join(' ');
