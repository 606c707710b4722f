import { jobLabel } from '#services/auth/permissions/jobs.ts';

/** "team_member" reads "Team Member". */
export const roleInWords = (role: string): string => jobLabel(role).replace(/\b\w/g, (letter) => letter.toUpperCase());
