/** "team_member" reads "Team Member". */
export const roleInWords = (role: string): string =>
  role.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());
