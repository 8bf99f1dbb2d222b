/**
 * What a form must say of the record that it saves: every field, also one that it leaves empty. A save replaces the
 * whole record, so what a form forgets would be lost. Fields that it doesn't know are named as `Unasked`.
 */
export type FormOf<Input, Unasked extends keyof Input = never> = {
  [Field in Exclude<keyof Input, Unasked>]: Input[Field]
}
