import { firstText } from '../../values.ts';

export interface PersonNames {
  first_name?: unknown;
  last_name?: unknown;
  username?: unknown;
}

/** What somebody is called on screens and papers. Many staff have a first name only. */
export const personName = (user: PersonNames | null | undefined): string | null =>
  firstText([firstText(user?.first_name), firstText(user?.last_name)].join(' '), user?.username);

/** The same in SQL, of the user under `alias`. */
export const personNameSql = (alias: string): string =>
  `COALESCE(NULLIF(TRIM(concat_ws(' ', TRIM(${alias}.first_name), TRIM(${alias}.last_name))), ''),
    NULLIF(TRIM(${alias}.username), ''))`;
