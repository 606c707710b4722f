import { jobLabel } from '#services/auth/permissions/jobs.ts';

/** "team_member" reads "Team Member". */
export const roleInWords = (role: string): string =>
  jobLabel(role)
    .replaceAll('_', ' ')
    .replace(/\b\w/g, (letter) => letter.toUpperCase());
