/*
 * Prints who can sign in to the demo, with phone and passcode, and then the code of each outlet.
 */
import { DEMO_OUTLETS, DEMO_PEOPLE } from '../cloud/demo/business.ts';

export function printDemoSignIns(): void {
  console.log('Demo sign-ins:');
  for (const person of Object.values(DEMO_PEOPLE)) {
    const job = person.suspended ? `${person.job} (suspended)` : person.job;
    // A longer name isn't cut; it shifts its row.
    console.log(`  ${person.name.padEnd(16)}${job.padEnd(25)}${person.phone}  passcode ${person.passcode}`);
  }
  console.log('Store codes, for a shared till:');
  for (const { code, name } of Object.values(DEMO_OUTLETS)) console.log(`  ${code}  ${name}`);
}
