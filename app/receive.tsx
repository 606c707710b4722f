/*
 * Forwards this short address to `/bayloft/receive` without passing any parameters.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default function Receive() {
  return <Redirect href="/bayloft/receive" />;
}
