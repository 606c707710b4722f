/*
 * Sends the bare places address to the bayloft index screen.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default function Places() {
  return <Redirect href="/(tabs)/bayloft" />;
}
