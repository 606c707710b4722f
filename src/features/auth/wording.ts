import { jobLabel } from '#services/auth/permissions/jobs.ts';
import type { AuthUser } from '#stores/auth-store.ts';

/** "team_member" reads "Team Member". */
export const roleInWords = (role: string): string =>
  jobLabel(role)
    .replaceAll('_', ' ')
    .replace(/\b\w/g, (letter) => letter.toUpperCase());

export const fullName = ({ first_name, last_name, username }: AuthUser): string =>
  [first_name, last_name].filter(Boolean).join(' ') || username;
