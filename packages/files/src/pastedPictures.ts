/** The name of the folder, among the temporary files, that holds pictures which have been pasted. */
export const PASTED_PICTURES = "korvane-screenshots";
