-- A run's total is what went in and what came out. Tokens read from or written to a cache count apart.
UPDATE run_usage SET total_tokens = input_tokens + output_tokens
WHERE total_tokens <> input_tokens + output_tokens;
