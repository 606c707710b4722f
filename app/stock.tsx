/*
 * Forwards this short address to `/bayloft` without passing any parameters.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default function Stock() {
  return <Redirect href="/bayloft" />;
}
