import { UserError } from './user-error.ts';

/** Nothing was done: the entry cannot stand as it is. People read why under a title of its own. */
export class TitledError extends UserError {
  readonly title: string;

  constructor(title: string, message: string, options?: ErrorOptions) {
    super(message, options);
    this.title = title;
  }
}
