/** The folder, in the system's one for temporary files, that holds pictures which have been pasted. */
export const PASTED_PICTURES = "korvane-screenshots";
